import { expect, test } from 'vitest';
import { useOfficeSkills } from '../test/workspace.ts';

const setUp = useOfficeSkills();

const report = { docx: 'Costs rose.', xlsx: 'Costs', pptx: '# Costs\n\nCosts rose.' };
const workbook = {
  sheets: [
    {
      name: 'S',
      rows: [
        ['Costs', 'Due'],
        [5, '2026-03-31'],
      ],
    },
  ],
};

/** Rewrites a part as Office does for "Strict Open XML". */
function makeStrict(xml: string): string {
  return xml
    .replace(/http:\/\/schemas\.openxmlformats\.org\/(\w+)\/2006\/(?=[\w/-]+")/g, (uri, area) =>
      area === 'package' || area === 'markup-compatibility'
        ? uri
        : `http://purl.oclc.org/ooxml/${area}/`,
    )
    .replace(/(extended|custom)-properties"/g, '$1Properties"')
    .replace(/<c ([^>]*)><v>46112<\/v>/, '<c $1 t="d"><v>2026-03-31T00:00:00</v>')
    .replace(/<((?:w:document|workbook|p:presentation)) /, '<$1 conformance="strict" ');
}

test.for([
  ['docx', report.docx, [{ op: 'replace', find: 'rose', with: 'fell' }], 'Costs fell.'],
  ['xlsx', workbook, [{ op: 'set', at: 'A2', rows: [[7]] }], '2,7,2026-03-31'],
  ['pptx', report.pptx, [{ op: 'replace', find: 'rose', with: 'fell' }], 'Costs fell.'],
] as const)('a %s file in the strict format is read and changed', async (row, context) => {
  const [type, content, operations, expected] = row;
  const { run, readParts, changePart, show } = setUp(context);
  const file = `a.${type}`;
  await run(`create ${file}`, content);
  const text = await run(`read ${file}`);
  for (const part of Object.keys(readParts(file))) {
    if (/\.(?:xml|rels)$/.test(part)) changePart(file, part, makeStrict);
  }
  expect(readParts(file)['_rels/.rels']).toContain('purl.oclc.org');
  expect(await run(`read ${file}`)).toBe(text);
  await run(`edit ${file}`, operations);
  expect(await run(`read ${file}`)).toContain(expected);
  expect(Object.values(readParts(file)).join('')).not.toMatch(/purl\.oclc\.org|"strict"/);
  expect(await show(file)).toContain(type === 'xlsx' ? '7 2026-03-31' : 'Costs fell.');
});
