import type { RequestListener } from 'node:http';
import { PDFDocument } from '@cantoo/pdf-lib';
import { Document, HeadingLevel, Packer, Paragraph } from 'docx';
import ExcelJS from 'exceljs';
import { unzipSync, zipSync } from 'fflate';
import PptxGenJS from 'pptxgenjs';
import { expect, onTestFinished, test, vi } from 'vitest';
import { applicationProxyHeader } from '#shared/address-map.ts';
import {
  type Notebook,
  type NotebookCard,
  type NotebookMember,
  type NotebookSource,
  notebookServicePath,
  type Passage,
  type SourcePage,
} from '#shared/knowledge-bases/records.ts';
import { serviceOrigins } from '#shared/profile/origins.ts';
import { hostilePage } from '#test/hostile-files.ts';
import { startProxy, startServer } from '#test/http-servers.ts';
import { startTestBackend } from '../test-backend.ts';

async function createPdf(pages: string[], userPassword?: string): Promise<Uint8Array> {
  const pdf = await PDFDocument.create();
  for (const text of pages) pdf.addPage().drawText(text, { x: 40, y: 700, size: 12 });
  if (userPassword) pdf.encrypt({ userPassword });
  return pdf.save({ useObjectStreams: !userPassword });
}

async function createWorkbook(): Promise<Uint8Array> {
  const workbook = new ExcelJS.Workbook();
  const rows = [
    ['City', 'Parking spaces'],
    ['Lisbon', 41],
  ];
  workbook.addWorksheet('Offices').addRows(rows);
  return new Uint8Array(await workbook.xlsx.writeBuffer());
}

async function createSlides(): Promise<Uint8Array> {
  const deck = new PptxGenJS();
  for (const text of ['Welcome', 'The gala starts at seven']) {
    deck.addSlide().addText(text, { x: 1, y: 1, w: 8, h: 1 });
  }
  return (await deck.write({ outputType: 'nodebuffer' })) as Uint8Array;
}

function createDocument(): Promise<Buffer> {
  const children = [
    new Paragraph({ text: '差旅', heading: HeadingLevel.HEADING_1 }),
    new Paragraph('出差住宿每晚最多六百元。'),
    new Paragraph({ text: '茶水间', heading: HeadingLevel.HEADING_1 }),
    new Paragraph('下午三点以后提供绿茶。'),
  ];
  return Packer.toBuffer(new Document({ sections: [{ children }] }));
}

/** Its text would take more memory than the reader allows. */
async function createHugeDocument(): Promise<Uint8Array> {
  const files = unzipSync(await createDocument());
  const padding = Buffer.alloc(31 * 1024 * 1024, ' ');
  files['word/document.xml'] = Buffer.concat([files['word/document.xml']!, padding]);
  return zipSync(files);
}

/** Starts a website that a proxy makes look like one on the internet. */
async function openSite(answer: RequestListener) {
  const port = await startServer(answer);
  const host = '93.184.215.14';
  const { url: proxy } = await startProxy({ [host]: port });
  return { proxy, host, url: `http://${host}`, local: `http://127.0.0.1:${port}` };
}

async function openBackend(proxy = '') {
  const backend = await startTestBackend();
  onTestFinished(() => backend.close());
  const signIn = (identity = backend.accounts.identities[0]) => {
    const { accessToken } = backend.signIn(identity);
    return async <Answer>(method: string, path: string, body?: object | FormData) => {
      const response = await backend.fetch(`${serviceOrigins.api}${notebookServicePath}${path}`, {
        method,
        headers: { authorization: `Bearer ${accessToken}`, [applicationProxyHeader]: proxy },
        body: body instanceof FormData ? body : body && JSON.stringify(body),
      });
      return { status: response.status, data: (await response.json()) as Answer };
    };
  };
  return { signIn, identities: backend.accounts.identities };
}

/** The readers of the file formats load with their first use. */
const patience = { timeout: 60_000 };

type Caller = ReturnType<Awaited<ReturnType<typeof openBackend>>['signIn']>;

async function createNotebook(call: Caller, title = 'Office') {
  const { data } = await call<Notebook>('POST', '/notebooks', { title });
  const path = `/notebooks/${data.id}`;
  return {
    path,
    upload(name: string, content: string | Uint8Array, folderPath?: string) {
      const form = new FormData();
      form.set('file', new File([new Uint8Array(Buffer.from(content))], name));
      if (folderPath) form.set('path', folderPath);
      return call('POST', `${path}/sources`, form);
    },
    readSources: () =>
      vi.waitFor(async () => {
        const { sources } = (await call<SourcePage>('GET', `${path}/sources`)).data;
        expect(sources.filter(({ status }) => status === 'processing')).toEqual([]);
        return sources;
      }, patience),
    async ask(query: string): Promise<Passage | undefined> {
      const answer = await call<{ passages: Passage[] }>('POST', `${path}/retrieve`, { query });
      return answer.data.passages[0];
    },
  };
}

test('answers questions from the right place of every kind of file', async () => {
  const { signIn } = await openBackend();
  const notebook = await createNotebook(signIn());
  const pages = ['Opening hours are nine to five.', 'Staff get 27 days of paid leave per year.'];
  await notebook.upload('handbook.pdf', await createPdf(pages));
  await notebook.upload('规定.docx', await createDocument());
  await notebook.upload('offices.xlsx', await createWorkbook());
  await notebook.upload('party.pptx', await createSlides());
  await notebook.upload('wifi.md', '# Guests\nAsk at the desk.\n# Printers\nUse queue B4.');
  // Spreadsheet programs still save lists like this on German and French computers.
  await notebook.upload('preise.csv', Buffer.from('Preis für Händler;12,50\n', 'latin1'));
  await notebook.readSources();

  const cases: [string, Partial<Passage>][] = [
    ['How many days of leave do I get?', { sourceTitle: 'handbook.pdf', page: 2 }],
    ['绿茶', { sourceTitle: '规定.docx', heading: '茶水间' }],
    ['住宿每晚可以报销多少钱？', { sourceTitle: '规定.docx', heading: '差旅' }],
    ['parking in Lisbon', { sourceTitle: 'offices.xlsx', heading: 'Offices' }],
    ['When does the gala start?', { sourceTitle: 'party.pptx', page: 2 }],
    ['Händler', { sourceTitle: 'preise.csv', text: 'Preis für Händler;12,50' }],
    ['which printer queue', { sourceTitle: 'wifi.md', heading: 'Printers' }],
  ];
  for (const [question, passage] of cases) {
    expect({ question, ...(await notebook.ask(question)) }).toMatchObject({ question, ...passage });
  }
  expect(await notebook.ask('volcano')).toBeUndefined();
  expect(await notebook.ask('"? *')).toBeUndefined();
}, 60_000);

test('says which files it could not read, and forgets what is deleted', async () => {
  const { signIn } = await openBackend();
  const call = signIn();
  const notebook = await createNotebook(call);
  await notebook.upload('broken.pdf', 'no pdf');
  await notebook.upload('scan.pdf', await createPdf(['']));
  await notebook.upload('locked.pdf', await createPdf(['Secret'], 'password'));
  await notebook.upload('huge.docx', await createHugeDocument());
  await notebook.upload('half.docx', (await createDocument()).subarray(0, 2000));
  await notebook.upload('plan.txt', 'The pine project', 'projects/2026/plan.txt');
  expect((await notebook.upload('film.mp4', 'x')).status).toBe(415);
  const sources = await notebook.readSources();
  expect(sources.map(({ name, errorMessage }) => [name, errorMessage])).toEqual([
    ['broken.pdf', 'damaged'],
    ['scan.pdf', 'no-text'],
    ['locked.pdf', 'encrypted'],
    ['huge.docx', 'too-large'],
    ['half.docx', 'damaged'],
    ['projects', undefined],
    ['2026', undefined],
    ['plan.txt', undefined],
  ]);
  expect(await notebook.ask('pine')).toMatchObject({ sourceTitle: 'plan.txt' });
  await call('POST', `${notebook.path}/delete-sources`, { ids: [sources[5]!.id] });
  expect(await notebook.ask('pine')).toBeUndefined();
  expect(await notebook.readSources()).toHaveLength(5);
});

test('goes on while a crafted file keeps its reader busy', async () => {
  const { signIn } = await openBackend();
  const call = signIn();
  const notebook = await createNotebook(call);
  await notebook.upload('rules.html', hostilePage());
  const { data } = await call<{ sources: NotebookSource[] }>('GET', `${notebook.path}/sources`);
  expect(data.sources).toMatchObject([{ name: 'rules.html', status: 'processing' }]);
  expect((await call('GET', notebook.path)).status).toBe(200);
});

test('reads a source again when the user asks for it', async () => {
  let isUp = false;
  const site = await openSite((_request, response) => {
    response.statusCode = isUp ? 200 : 503;
    response.setHeader('content-type', 'text/html').end('<p>Soup on Friday</p>');
  });
  const { signIn } = await openBackend(site.proxy);
  const call = signIn();
  const notebook = await createNotebook(call);
  await call('POST', `${notebook.path}/links`, { url: `${site.url}/menu` });
  const [source] = await notebook.readSources();
  expect(source).toMatchObject({ status: 'failed', errorMessage: 'unreachable' });
  isUp = true;
  const retry = () => call('POST', `${notebook.path}/sources/${source!.id}/retry`);
  expect((await retry()).data).toMatchObject({ status: 'processing' });
  expect(await notebook.readSources()).toMatchObject([{ status: 'ready' }]);
  expect((await retry()).status).toBe(409);
});

test('forgets a long file that is deleted while it is read, and quotes copies once', async () => {
  const { signIn } = await openBackend();
  const call = signIn();
  const notebook = await createNotebook(call);
  const long = Array.from({ length: 20_000 }, (_, line) => `The heron nests in tree ${line}.`);
  const { data } = await notebook.upload('herons.txt', long.join('\n'));
  await vi.waitFor(async () => expect(await notebook.ask('heron')).toBeDefined(), patience);
  await call('POST', `${notebook.path}/delete-sources`, { ids: [(data as NotebookSource).id] });
  for (const name of ['a.txt', 'b.txt']) await notebook.upload(name, 'Storks nest on chimneys.');
  expect((await notebook.readSources()).map(({ status }) => status)).toEqual(['ready', 'ready']);
  expect(await notebook.ask('heron')).toBeUndefined();
  const storks = await call('POST', `${notebook.path}/retrieve`, { query: 'storks' });
  expect(storks.data).toMatchObject({ passages: [{ sourceTitle: 'a.txt' }] });
});

test('finds a note by its new text after it was edited', async () => {
  const { signIn } = await openBackend();
  const call = signIn();
  const notebook = await createNotebook(call);
  const cards = `${notebook.path}/cards`;
  const { data } = await call<NotebookCard>('POST', cards, {
    title: 'Wifi',
    text: 'Use swordfish',
  });
  const change = { title: 'Network', text: 'Use marlin' };
  expect(await call('PATCH', `${cards}/${data.id}`, change)).toMatchObject({ data: change });
  expect((await call('GET', cards)).data).toMatchObject({ cards: [change] });
  expect(await notebook.ask('marlin')).toMatchObject({ sourceTitle: 'Network' });
  expect(await notebook.ask('swordfish')).toBeUndefined();
  await notebook.upload('plan.txt', 'The pine project');
  const [plan] = await notebook.readSources();
  expect((await call('PATCH', `${cards}/${plan!.id}`, change)).status).toBe(404);
});

test('fetches a link once, when it is added, and never from the local network', async () => {
  const requests: (string | undefined)[] = [];
  const site = await openSite((request, response) => {
    requests.push(request.url);
    const isAway = request.url === '/away';
    if (isAway) return response.writeHead(302, { location: `${site.local}/private` }).end();
    response.setHeader('content-type', 'text/html').end('<h2>Menu</h2><p>Soup on Friday</p>');
  });
  const { signIn } = await openBackend(site.proxy);
  const call = signIn();
  const notebook = await createNotebook(call);
  const link = (url: string) => call('POST', `${notebook.path}/links`, { url });
  await link(`${site.url}/menu`);
  await notebook.readSources();
  expect(await notebook.ask('soup')).toMatchObject({ heading: 'Menu' });
  expect(requests).toEqual(['/menu']);
  expect((await link(`${site.url}/菜单`)).data).toMatchObject({ title: `${site.host}/菜单` });
  await link(`${site.url}/away`);
  await link(`${site.local}/private`);
  const failed = { status: 'failed', errorMessage: 'unreachable' };
  expect((await notebook.readSources()).slice(2)).toMatchObject([failed, failed]);
  expect(requests).not.toContain('/private');
  expect((await link('file:///etc/passwd')).status).toBe(400);
});

test('shows a notebook to nobody but its members', async () => {
  const { signIn, identities } = await openBackend();
  const [, atWork, robin] = identities;
  const own = signIn();
  const { path } = await createNotebook(own);
  for (const other of [signIn(atWork), signIn(robin)]) {
    expect((await other('GET', path)).status).toBe(404);
    expect((await other('POST', `${path}/retrieve`, { query: 'x' })).status).toBe(404);
  }

  const invite = (email: string) =>
    own<{ message?: string; members?: NotebookMember[] }>('POST', `${path}/members`, { email });
  expect((await invite('Kim')).data.message).toBe('user not found: Kim');
  expect((await invite('Robin')).data.members).toHaveLength(2);
  expect((await invite('Robin')).data.message).toBe('user is already a member');
  const guest = signIn(robin);
  const shared = await guest<{ notebooks: object[] }>('GET', '/shared-notebooks');
  expect(shared.data.notebooks).toMatchObject([{ notebook: { title: 'Office', role: 'viewer' } }]);
  expect((await guest('DELETE', path)).data).toEqual({
    message: 'insufficient notebook permission',
  });
  await own('DELETE', `${path}/members/${robin!.userId}`);
  expect((await guest('GET', path)).status).toBe(404);
});
