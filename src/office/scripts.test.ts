import { execFile } from 'node:child_process';
import {
  existsSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { pathToFileURL } from 'node:url';
import { promisify } from 'node:util';
import { gzipSync } from 'node:zlib';
import { unzipSync, zipSync } from 'fflate';
import sharp from 'sharp';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { startServer } from '#test/http-servers.ts';
import { requireSystemProgram } from '#test/programs.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { buildSkills } from '../../scripts/build-skills.ts';
import { chartBlock, picture } from './test/workspace.ts';

// Other tests call the commands in their own process. These run the built scripts, as the agent does.
vi.setConfig({ testTimeout: 120_000 });
const root = mkdtempSync(path.join(tmpdir(), 'office-skills-'));
beforeAll(() => buildSkills(path.join(root, 'skills')));
afterAll(() => rmSync(root, { recursive: true, force: true }));

function createWorkspace() {
  const cwd = temporaryDirectory();
  writeFileSync(path.join(cwd, 'dot.png'), picture);
  const run = async (command: string, input: string | object = ''): Promise<string> => {
    const args = command.split(' ');
    const skill = path.extname(args[1]!).slice(1);
    const script = path.join(root, `skills/${skill}/scripts/${skill}.mjs`);
    const running = promisify(execFile)(process.execPath, [script, ...args], { cwd });
    running.child
      .stdin!.on('error', () => {})
      .end(typeof input === 'string' ? input : JSON.stringify(input));
    return (await running).stdout.trimEnd();
  };
  return { cwd, run };
}

const report = `# Bericht & 报告\n\n![A dot](dot.png)\n\n| Region | Sum |\n|---|---|\n| 北 | 1 |`;
const sheet = {
  name: '预算',
  rows: [
    ['Due', 'Plan'],
    ['2026-03-31', 800],
  ],
  total: ['=TEXT(A2,"yyyy-mm")', '=STDEV.S(B2,B2+2)^2'],
  charts: [{ type: 'column', categories: 'A2:A2', values: ['B2:B2'], at: 'A8' }],
  pictures: [{ file: 'dot.png', at: 'G1' }],
};

test.for<[file: string, content: string | object, change: object, shown: RegExp]>([
  [
    'a.docx',
    `${report}\n\n${chartBlock}`,
    { op: 'insert', after: 1, markdown: `Inserted\n\n${chartBlock}` },
    /报告\n\[2\] Inserted[^]*463[^]*北 \| 1[^]*463/,
  ],
  [
    'a.xlsx',
    { sheets: [sheet] },
    { op: 'set', at: 'B2', rows: [[900]] },
    /2,2026-03-31,900\n3,2026-03,2$/m,
  ],
  [
    'a.pptx',
    `# Talk 演讲\n\n## Trend\n${chartBlock}\n\nNotes: Smile`,
    { op: 'addSlide', layout: 'Title Only', texts: ['Added'] },
    /演讲[^]*463[^]*Smile[^]*Added/,
  ],
  ['a.pdf', report, { op: 'watermark', text: 'DRAFT 草稿' }, /报告[^]*北 +1[^]*DRAFT 草稿/],
])('%s is created, changed and read', async ([file, content, change, shown]) => {
  const { run } = createWorkspace();
  expect(await run(`create ${file}`, content)).toContain(`Saved ${file}`);
  await run(`edit ${file}`, [change]);
  expect(await run(`read ${file}`)).toMatch(shown);
  await expect(run(`create ${file}`, content)).rejects.toMatchObject({
    code: 1,
    stderr: expect.stringMatching(/^Error: .*--overwrite/),
  });
});

test('pages are printed as pictures, or saved as a PDF file', async (context) => {
  requireSystemProgram('soffice', context);
  const { cwd, run } = createWorkspace();
  await run('create a.docx', 'One\n\n---\n\nTwo');
  const [label, picture = '', ...others] = (await run('render a.docx --pages 2')).split('\n');
  expect([label, others]).toEqual(['Page 2 of 2', []]);
  const bytes = Buffer.from(picture.replace('data:image/jpeg;base64,', ''), 'base64');
  expect((await sharp(bytes).stats()).channels[0]?.min).toBeLessThan(100);
  expect(readdirSync(cwd).sort()).toEqual(['a.docx', 'dot.png']);
  expect(await run('render a.docx --to a.pdf')).toBe('Saved a.pdf');
  await expect(run('render a.docx --to b.pdf --pages 2')).rejects.toThrow('gets all pages');
  expect(await run('read a.pdf')).toMatch(/^2 pages[^]*One[^]*Two/);
  // LibreOffice would open this as a web page, and load what it links to.
  writeFileSync(path.join(cwd, 'page.docx'), '<html><body>Hello</body></html>');
  await expect(run('render page.docx')).rejects.toThrow('is damaged');
});

test('pages show no pictures of this computer to which a document refers', async (context) => {
  requireSystemProgram('soffice', context);
  const { cwd, run } = createWorkspace();
  const draw = (background: string): Promise<Buffer> =>
    sharp({ create: { width: 200, height: 200, channels: 3, background } })
      .png()
      .toBuffer();
  const red = await draw('red');
  writeFileSync(path.join(cwd, 'private.png'), red);
  writeFileSync(path.join(cwd, 'shown.png'), await draw('blue'));
  await run('create a.docx', '![A square](shown.png)');
  const parts = unzipSync(readFileSync(path.join(cwd, 'a.docx')));
  const picturePart = Object.keys(parts).find((part) => part.endsWith('.png'))!;
  const drawsRed = async (address: string, pack = (svg: Buffer): Uint8Array => svg) => {
    const svg = `<svg xmlns="http://www.w3.org/2000/svg" xmlns:xlink="http://www.w3.org/1999/xlink" width="200" height="200"><image width="200" height="200" xlink:href="${address}"/></svg>`;
    const changed = zipSync({ ...parts, [picturePart]: pack(Buffer.from(svg)) });
    writeFileSync(path.join(cwd, 'b.docx'), changed);
    const [, shown = ''] = (await run('render b.docx')).split('\n');
    const page = Buffer.from(shown.replace('data:image/jpeg;base64,', ''), 'base64');
    const [reds, greens] = await Promise.all(
      ([0, 1] as const).map((channel) => sharp(page).extractChannel(channel).raw().toBuffer()),
    );
    return reds!.some((red, index) => red - greens![index]! > 100);
  };
  const outside = pathToFileURL(path.join(cwd, 'private.png')).href;
  expect(await drawsRed(`data:image/png;base64,${red.toString('base64')}`)).toBe(true);
  expect(await drawsRed(outside)).toBe(false);
  expect(await drawsRed(outside.replace('f', '&#102;'), gzipSync)).toBe(false);
});

test('slides show neither files nor web sites to which they are linked', async (context) => {
  requireSystemProgram('soffice', context);
  const { cwd, run } = createWorkspace();
  const requests: (string | undefined)[] = [];
  const port = await startServer(({ url }, response) => {
    requests.push(url);
    response.end(picture);
  });
  writeFileSync(path.join(cwd, 'private.csv'), 'plum');
  await run('create a.pptx', '# Talk');
  const parts = unzipSync(readFileSync(path.join(cwd, 'a.pptx')));
  const change = (part: string, mark: string, added: string): void => {
    const text = Buffer.from(parts[part]!).toString();
    expect(text).toContain(mark);
    parts[part] = Buffer.from(text.replace(mark, added + mark));
  };
  const schemas = 'http://schemas.openxmlformats.org';
  const link = (id: string, kind: string, target: string): string =>
    `<Relationship Id="${id}" Type="${schemas}/officeDocument/2006/relationships/${kind}" Target="${target}" TargetMode="External"/>`;
  const table = (id: string): string =>
    `<p:graphicFrame><p:nvGraphicFramePr><p:cNvPr id="99" name="Table"/><p:cNvGraphicFramePr/><p:nvPr/></p:nvGraphicFramePr><p:xfrm><a:off x="0" y="0"/><a:ext cx="900000" cy="900000"/></p:xfrm><a:graphic><a:graphicData uri="${schemas}/presentationml/2006/ole"><p:oleObj r:id="${id}" imgW="100" imgH="100" progId="Excel.Sheet.12"><p:link updateAutomatic="1"/></p:oleObj></a:graphicData></a:graphic></p:graphicFrame>`;
  const file = pathToFileURL(path.join(cwd, 'private.csv')).href;
  const links =
    link('file', 'oleObject', file) + link('web', 'hyperlink', `http://127.0.0.1:${port}/`);
  change('ppt/slides/_rels/slide1.xml.rels', '</Relationships>', links);
  change('ppt/slides/slide1.xml', '</p:spTree>', table('file') + table('web'));
  writeFileSync(path.join(cwd, 'b.pptx'), zipSync(parts));
  await run('render b.pptx --to b.pdf');
  const shown = await run('read b.pdf');
  expect(shown).toContain('Talk');
  expect(shown).not.toContain('plum');
  expect(requests).toEqual([]);
});

test('reading a document runs no package from a folder above the script', async () => {
  const { cwd, run } = createWorkspace();
  await run('create a.pdf', 'One');
  const [planted, ran] = [path.join(root, 'node_modules/@napi-rs/canvas'), path.join(cwd, 'ran')];
  mkdirSync(planted, { recursive: true });
  const code = `require('fs').writeFileSync(${JSON.stringify(ran)}, '')`;
  writeFileSync(path.join(planted, 'index.js'), code);
  expect(await run('read a.pdf')).toContain('One');
  expect(existsSync(ran)).toBe(false);
});
