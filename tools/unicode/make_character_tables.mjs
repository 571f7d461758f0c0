// Makes src/core/unicode/character_tables.h, the data of Unicode 4.1.0 in the shape that the look-ups read.
//
//   npm install --prefix DIR @unicode/unicode-4.1.0
//   node tools/unicode/make_character_tables.mjs DIR > src/core/unicode/character_tables.h
//
// The package holds all but decompositions and combining classes. Those come from perl's own tables: they belong to a
// later version, but neither ever changes for an assigned code point, so dropping what 4.1.0 had not assigned is enough.

import {execFileSync} from 'node:child_process';
import {readdirSync} from 'node:fs';
import {join, resolve} from 'node:path';
import {pathToFileURL} from 'node:url';

const data = resolve(process.argv[2] ?? '.', 'node_modules/@unicode/unicode-4.1.0');
const load = async (name) => (await import(pathToFileURL(join(data, name)))).default;
const codePoints = (name) => load(`${name}/code-points.mjs`);
const valuesOf = (property) => readdirSync(join(data, property), {withFileTypes: true})
                                   .filter((entry) => entry.isDirectory())
                                   .map((entry) => entry.name)
                                   .sort();

const assigned = new Set(await codePoints('Binary_Property/Assigned'));

/// One of perl's tables as a map from code point to text, assigned code points only.
function perlTable(name) {
  const map = new Map();
  const text = execFileSync('perl', ['-e', `print do "unicore/${name}.pl"`], {encoding: 'utf8'});
  for (const line of text.split('\n').filter(Boolean)) {
    const [first, last, value] = line.split('\t');
    for (let c = parseInt(first, 16); c <= parseInt(last || first, 16); ++c) {
      if (assigned.has(c)) map.set(c, value);
    }
  }
  return map;
}

const output = [];
const hex = (value) => (value < 0 ? '-' : '') + '0x' + Math.abs(value).toString(16).toUpperCase();

function emit(comment, type, name, items) {
  output.push('', `// ${comment}`, `inline constexpr ${type} ${name}[] = {`);
  let line = ' ';
  for (const item of items) {
    if (line.length + item.length + 2 > 120) {
      output.push(line);
      line = ' ';
    }
    line += ` ${item},`;
  }
  output.push(line, '};');
}

/// {first, further code points, value} of a map, neighbours with the same value joined.
function emitRanges(comment, name, map) {
  const ranges = [];
  for (const c of [...map.keys()].sort((a, b) => a - b)) {
    const last = ranges.at(-1);
    if (last && last.first + last.more + 1 === c && last.value === map.get(c)) {
      ++last.more;
    } else {
      ranges.push({first: c, more: 0, value: map.get(c)});
    }
  }
  emit(comment, 'ValueRange', name, ranges.map((r) => `{${hex(r.first)}, ${r.more}, ${r.value}}`));
}

// Combining classes.
const combiningClasses = new Map([...perlTable('CombiningClass')].map(([c, value]) => [c, Number(value)]));
for (const [c, value] of combiningClasses) {
  if (value === 0) combiningClasses.delete(c);
}
emitRanges('Canonical combining classes other than 0.', 'CombiningClasses', combiningClasses);

// Grapheme breaks. Extend also takes in the spacing vowel signs of Devanagari, Gujarati and Tamil, which are written as
// one piece with their letter.
const breaks = new Map();
const spacingMarks = [
  [0x903, 0x903], [0x93E, 0x940], [0x949, 0x94C], [0xA83, 0xA83], [0xABE, 0xAC0], [0xAC9, 0xAC9], [0xACB, 0xACC],
  [0xBBE, 0xBC8]
];
for (const c of await codePoints('Grapheme_Cluster_Break/Extend')) breaks.set(c, 8);
for (const [first, last] of spacingMarks) {
  for (let c = first; c <= last; ++c) breaks.set(c, 8);
}
for (const c of await codePoints('Grapheme_Cluster_Break/Control')) breaks.set(c, 4);
emitRanges('Grapheme breaks: 4 Control, 8 Extend.', 'GraphemeBreaks', breaks);

// Scripts.
const scripts = new Map();
const scriptNames = valuesOf('Script').filter((name) => !['Common', 'Inherited', 'Unknown'].includes(name));
for (const [i, name] of ['Common', 'Inherited', ...scriptNames].entries()) {
  if (i > 0) for (const c of await codePoints(`Script/${name}`)) scripts.set(c, i);
}
emitRanges('Scripts other than Common: 1 Inherited, from 2 the others in alphabetical order.', 'Scripts', scripts);

// Decompositions.
const tagBits = {
  canonical: 1, font: 2, noBreak: 4, initial: 8, medial: 16, final: 32, isolated: 64, circle: 128, super: 256, sub: 512,
  vertical: 1024, wide: 2048, narrow: 4096, small: 8192, square: 16384, fraction: 32768, compat: 65536
};
const decompositions = [...perlTable('Decomposition')]
                           .filter(([c]) => c < 0xAC00 || c > 0xD7A3)
                           .sort((a, b) => a[0] - b[0])
                           .map(([c, value]) => {
                             const [, tag, mapping] = /^(?:<(\w+)> )?(.*)$/.exec(value);
                             return {c, tag: tagBits[tag ?? 'canonical'], mapping: mapping.split(' ').map((x) => parseInt(x, 16))};
                           });
const pool = [];
const runs = [];
for (const {c, tag, mapping} of decompositions) {
  const last = runs.at(-1);
  if (last && last.first + last.count === c && last.tag === tag && last.length === mapping.length) {
    ++last.count;
  } else {
    runs.push({first: c, count: 1, offset: pool.length, length: mapping.length, tag});
  }
  pool.push(...mapping);
}
emit('Neighbours with the same tag and length; their mappings follow each other in the pool.', 'DecompositionRun',
     'DecompositionRuns',
     runs.map((r) => `{${hex(r.first)}, ${r.count}, ${r.offset}, ${r.length}, ${Math.log2(r.tag)}}`));
emit('What the runs decompose into.', 'i32', 'DecompositionPool', pool.map(hex));

// Composition.
const excluded = new Set(await codePoints('Binary_Property/Full_Composition_Exclusion'));
const pairs = decompositions.filter(({c, tag}) => tag === 1 && !excluded.has(c))
                  .sort((a, b) => a.mapping[0] - b.mapping[0] || a.mapping[1] - b.mapping[1]);
emit('Pairs that compose, sorted, with what they become.', 'CompositionPair', 'CompositionPairs',
     pairs.map(({c, mapping}) => `{${[...mapping, c].map(hex).join(', ')}}`));

const compareMappings = (a, b) => {
  for (let i = 0; i < Math.min(a.length, b.length); ++i) {
    if (a[i] !== b[i]) return a[i] - b[i];
  }
  return a.length - b.length;
};
const forms = decompositions.filter(({tag}) => tag & (8 | 16 | 32 | 64))
                  .sort((a, b) => compareMappings(a.mapping, b.mapping) || a.tag - b.tag || a.c - b.c);
emit('Initial, medial, final and isolated forms, sorted by what they decompose into, then by tag.', 'u16',
     'PresentationForms', forms.map(({c}) => hex(c)));

// Simple case mappings: code points with the same distance to their mapping, one or two apart.
function emitCase(comment, name, map) {
  const runs = [];
  for (const [c, to] of [...map].sort((a, b) => a[0] - b[0])) {
    const last = runs.at(-1);
    const step = last && c - last.last;
    if (last && last.delta === to - c && (last.step === step || (last.step === 0 && step <= 2))) {
      last.step = step;
      last.last = c;
    } else {
      runs.push({first: c, last: c, step: 0, delta: to - c});
    }
  }
  emit(comment, 'CaseRun', name, runs.map((r) => `{${hex(r.first)}, ${hex(r.last)}, ${r.step || 1}, ${r.delta}}`));
}
const upper = await codePoints('Simple_Case_Mapping/Uppercase');
const lower = await codePoints('Simple_Case_Mapping/Lowercase');
const title = await codePoints('Simple_Case_Mapping/Titlecase');
emitCase('Simple uppercase mappings.', 'UppercaseRuns', upper);
emitCase('Simple lowercase mappings.', 'LowercaseRuns', lower);
emitCase('Titlecase mappings of letters that are neither titlecase nor mapped there by uppercasing.', 'TitlecaseRuns',
         new Map([...title].filter(([c, to]) => to !== c && to !== (upper.get(c) ?? c))));

// Special casing. The Greek entries without accents stand before the others of their code point, which they overrule.
const special = [
  [0x390, 0x399], [0x3CA, 0x399], [0x3B0, 0x3A5], [0x3CB, 0x3A5], [0x3CD, 0x3A5], [0x3AC, 0x391], [0x3AD, 0x395],
  [0x3AE, 0x397], [0x3AF, 0x399], [0x3CC, 0x39F], [0x3CE, 0x3A9]
].map(([c, to]) => ({c, lower: [c], title: [], upper: [to], language: 0, condition: 1}));
const languages = ['', 'lt', 'tr', 'az'];
const conditions = {Final_Sigma: 2, After_Soft_Dotted: 4, More_Above: 8, After_I: 16, Not_Before_Dot: 32};
for (const language of languages) {
  for (const name of valuesOf('Special_Casing')) {
    const [kind, ...parts] = name.split('--');
    if (kind !== 'Lowercase' || (parts.find((part) => languages.includes(part)) ?? '') !== language) continue;
    const suffix = name.slice(kind.length);
    const titles = await codePoints(`Special_Casing/Titlecase${suffix}`);
    const uppers = await codePoints(`Special_Casing/Uppercase${suffix}`);
    for (const [c, to] of await codePoints(`Special_Casing/${name}`)) {
      special.push({
        c, lower: [to].flat(), title: [titles.get(c)].flat(), upper: [uppers.get(c)].flat(),
        language: languages.indexOf(language), condition: conditions[parts.at(-1)] ?? 0
      });
    }
  }
}
special.sort((a, b) => a.c - b.c);
const specialPool = [];
function pooled(mapping) {
  let offset = specialPool.findIndex((_, i) => mapping.every((c, k) => specialPool[i + k] === c));
  if (offset < 0) {
    offset = specialPool.length;
    specialPool.push(...mapping);
  }
  return `${offset}, ${mapping.length}`;
}
emit('{code point, offset and length of lowercase, titlecase and uppercase, language, condition}', 'SpecialCasingEntry',
     'SpecialCasingTable',
     special.map((s) => `{${hex(s.c)}, ${pooled(s.lower)}, ${pooled(s.title)}, ${pooled(s.upper)}, ${s.language}, ${s.condition}}`));
emit('What special casing maps to.', 'i32', 'SpecialCasingPool', specialPool.map(hex));

emit('Letters whose dot goes when an accent is put on them.', 'i32', 'SoftDotted',
     (await codePoints('Binary_Property/Soft_Dotted')).map(hex));

console.log(`// The character data of Unicode 4.1.0, made by tools/unicode/make_character_tables.mjs, which says how to run it.
// clang-format off
#pragma once

#include "core/unicode/table_types.h"

namespace tavorine {
${output.join('\n')}

}  // namespace tavorine`);
