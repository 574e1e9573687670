import { expect, it } from 'vitest';
import { readSkillMetadata, SkillMetadataError } from './skill-metadata.ts';

const document = (...lines: string[]) => ['---', ...lines, '---', 'Text'].join('\n');
const read = (text: string) => readSkillMetadata(text, 'mine');

it.each<[line: string, value: string]>([
  ['description: Use it: always', 'Use it: always'],
  ['description: Ends in a colon:', 'Ends in a colon:'],
  ['description: "Quoted: text"', 'Quoted: text'],
])('reads %s', (line, description) => {
  expect(read(document('name: mine', line))).toEqual({ name: 'mine', description });
});

it.each<[reason: string, line: number | null, text: string]>([
  ['yaml-syntax', 2, document('name: "open')],
  ['yaml-syntax', 3, document('name: mine', "description: 'a: b' c: d")],
  ['metadata-invalid', null, document('- a list')],
  ['metadata-invalid', null, document('install_source: 7')],
  ['metadata-invalid', null, 'No frontmatter'],
])('describes a mistake (%s, line %s) without quoting it', (reason, line, text) => {
  let error: unknown;
  try {
    read(text);
  } catch (thrown) {
    error = thrown;
  }
  expect(error).toBeInstanceOf(SkillMetadataError);
  const { failure } = error as SkillMetadataError;
  expect(failure).toMatchObject({ reason, line });
  expect(Object.keys(failure).toSorted()).toEqual(['contentHash', 'line', 'reason', 'sourceHash']);
});
