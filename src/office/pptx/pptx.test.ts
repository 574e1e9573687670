import { expect, test } from 'vitest';
import { chartBlock, useOfficeSkills } from '../test/workspace.ts';

const setUp = useOfficeSkills();

const outline = `# Talk 演讲
Me

## Steps
1. **12** & m\u001bore
2. Next

Notes: Smile

## Figures
| A | B |
|---|---|
| 北 | 2 |

## Trend
${chartBlock}

Notes: Confidential`;

test('an outline becomes slides with numbered lists, notes, tables and charts', async (context) => {
  const { run, show } = setUp(context);
  const full = `\n\n## Full\n${'- A point\n'.repeat(20)}`;
  expect(await run('create a.pptx', outline + full)).toBe(
    'Saved a.pptx\nSlide 5 is too full. Shorten or split it.',
  );
  expect(await run('read a.pptx --slides 2')).toContain(
    '(body) 1. 12 & more\n1. Next\nNotes: Smile',
  );
  const shown = await show('a.pptx');
  expect(shown).toMatch(/Talk 演讲 Me.*1\. 12 & more 2\. Next.*北 2.*Trend.*463/);
  expect(shown, 'the bars start at zero').toMatch(/Trend.* 0 .*100/);
});

test('slides of another program are changed, copied, added, moved and deleted', async (context) => {
  const { run, convert, show, readParts, listChangedParts } = setUp(context);
  await run('create a.pptx', outline);
  const original = await convert('a.pptx', 'pptx');
  await run(`edit ${original} --to b.pptx`, [
    { op: 'replace', find: '12 & more', with: '13\n& less' },
  ]);
  expect(await run('read b.pptx --slides 2')).toContain('1. 13\n& less');
  expect(listChangedParts(original, 'b.pptx')).toEqual(['ppt/slides/slide2.xml']);

  await run('edit b.pptx', [
    { op: 'deleteSlide', slide: 4 },
    { op: 'duplicateSlide', slide: 2 },
    { op: 'setText', slide: 'new', shape: 1, markdown: 'Copy' },
    { op: 'setNotes', slide: 'new', text: 'Wave' },
    { op: 'setCell', slide: 3, shape: 2, row: 2, column: 2, text: '99' },
    { op: 'moveSlide', slide: 3, after: 0 },
    { op: 'addSlide', layout: 'Title Only', texts: ['Added'] },
    { op: 'add', slide: 'new', markdown: chartBlock.replace('463', '888') },
  ]);
  expect(await show('b.pptx')).toMatch(/^5 pages.*北 99.*Talk.*Steps.*13 & less.*Copy.*Added.*888/);
  expect(await run('read b.pptx')).toMatch(/Notes: Smile[^]*Notes: Wave/);
  expect(Object.values(readParts('b.pptx')).join()).not.toMatch(/Confidential|>463</);
});

test('a new chart takes the place of the one that was deleted before', async (context) => {
  const { run, readParts } = setUp(context);
  await run('create a.pptx', `## Sales\n- Up\n\n${chartBlock}`);
  const placeOf = () =>
    /<p:xfrm>.*?<a:off x="(\d+)" y="(\d+)"/s.exec(readParts('a.pptx')['ppt/slides/slide1.xml']!)!;
  const [, x, y] = placeOf();
  const chart = Number(/\[(\d)\] \(chart/.exec(await run('read a.pptx'))![1]);
  await run('edit a.pptx', [
    { op: 'deleteShape', slide: 1, shape: chart },
    { op: 'add', slide: 1, markdown: chartBlock },
  ]);
  const [, newX, newY] = placeOf();
  expect(Number(newX)).toBeCloseTo(Number(x), -3);
  expect(Number(newY)).toBeCloseTo(Number(y), -3);
});

test('a new slide has the design of the one before it', async (context) => {
  const { run, convert, readParts } = setUp(context);
  await run('create a.pptx', outline);
  // LibreOffice makes a design of each layout, and gives their layouts the same names.
  const file = await convert('a.pptx', 'pptx');
  await run(`edit ${file}`, [{ op: 'addSlide', layout: 'Title Only', after: 2, texts: ['Added'] }]);
  const parts = readParts(file);
  const follow = (part: string, folder: string) => {
    const [target = ''] =
      new RegExp(`${folder}\\d+\\.xml`).exec(
        parts[part.replace(/[^/]+$/, '_rels/$&.rels')] ?? '',
      ) ?? [];
    return `ppt/${folder}s/${target}`;
  };
  const masterOf = (slide: number) =>
    follow(follow(`ppt/slides/slide${slide}.xml`, 'slideLayout'), 'slideMaster');
  expect(masterOf(5)).toBe(masterOf(2));
  expect(masterOf(5)).not.toBe(masterOf(1));
});
