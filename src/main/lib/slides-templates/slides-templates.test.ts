import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { afterAll, expect, it, onTestFinished } from 'vitest';
import { runWithChatIdentityScope } from '#main/auth/identity/scope.ts';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { unpackZip } from '#main/lib/system/unpack.ts';
import { getSlidesTemplatesPath } from '#main/lib/data/paths/path-manager.ts';
import { installIdentityStartupRoots } from '#main/lib/data/paths/startup-roots.ts';
import { writeTree } from '#main/lib/extensions/plugins/test/plugins.ts';
import { createTestCapabilities } from '#main/lib/capabilities/test/capabilities.ts';
import { silentLogger } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { followTestIdentity, runWithTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { migrateLegacySlidesTemplates } from './legacy-templates.ts';
import { SlidesTemplateCapabilities } from './template-capabilities.ts';
import {
  parseFrontmatter,
  readDraftReferenceHtml,
  readReferenceHtml,
  sanitizeHtmlForPreview,
} from './template-folders.ts';
import { remindOfSlidesTemplate } from './template-instruction.ts';
import { TemplateService } from './template-service.ts';

const contentTypes = (type: string) =>
  `<Types><Override ContentType="application/${type}"/></Types>`;
const templateType = 'vnd.openxmlformats-officedocument.presentationml.template.main+xml';
const theme = `<a:theme><a:dk1><a:sysClr val="windowText" lastClr="101010"/></a:dk1>
<a:lt1><a:srgbClr val="FFFFFF"/></a:lt1><a:accent1><a:srgbClr val="c00000"/></a:accent1></a:theme>`;

// The folders of a launch are fixed once, so each test signs another user in.
const home = mkdtempSync(path.join(tmpdir(), 'slides-templates-'));
const roots = { userData: home, sdkRoot: home };
installIdentityStartupRoots(roots, roots);
afterAll(() => rmSync(home, { recursive: true }));

function setUp(onDraw?: () => void) {
  openTestDatabase();
  const folder = temporaryDirectory();
  const dialogs = { save: path.join(folder, 'export.zip') as string | null };
  const service = new TemplateService({
    dialogs: () => ({ open: async () => [], save: async () => dialogs.save }),
    async drawFirstSlide() {
      onDraw?.();
      return Buffer.from('picture');
    },
  });
  const addFile = async (name: string, types = contentTypes(templateType)): Promise<string> => {
    const file = path.join(folder, name);
    const parts = { '[Content_Types].xml': types, 'ppt/theme/theme1.xml': theme };
    writeFileSync(file, await buildZip(parts));
    return service.addFile(file);
  };
  return { service, folder, dialogs, addFile };
}

it('keeps a company’s template, which the user names, exports and deletes', () =>
  runWithTestIdentity(async () => {
    const { service, folder, addFile } = setUp();
    expect(await addFile('Acme: design.potx')).toBe('Acme design');
    expect(await addFile('Acme: design.potx')).toBe('Acme design 2');
    const find = async (id: string) =>
      (await service.listForSelector('en')).find((template) => template.id === id);
    expect(await find('Acme design')).toMatchObject({
      source: 'user',
      hasPresentation: true,
      preview: { swatches: ['#FFFFFF', '#C00000', '#101010'] },
    });
    await expect(service.renameTemplate('Acme design', 'Acme design 2')).rejects.toThrow(
      "Template 'Acme design 2' already exists.",
    );
    await service.renameTemplate('Acme design', 'House style');
    const description = path.join(getSlidesTemplatesPath(), 'House style/TEMPLATE.md');
    expect(parseFrontmatter(readFileSync(description, 'utf8'))).toMatchObject({
      name: 'House style',
    });

    const { zipPath } = await service.exportTemplate('House style');
    const unpacked = path.join(folder, 'unpacked');
    const limits = { maxEntries: 10, maxBytes: 10_000 };
    expect(await unpackZip(zipPath, unpacked, limits)).toContain('House style/template.pptx');
    // PowerPoint refuses a presentation that says it is a template.
    const parts = path.join(folder, 'parts');
    await unpackZip(path.join(unpacked, 'House style/template.pptx'), parts, limits);
    expect(readFileSync(path.join(parts, '[Content_Types].xml'), 'utf8')).toContain(
      'presentationml.presentation.main+xml',
    );
    // Nothing from elsewhere may get into an archive that the user passes on.
    symlinkSync('/etc/hostname', path.join(getSlidesTemplatesPath(), 'House style/link'));
    await expect(service.exportTemplate('House style')).rejects.toThrow('denied');

    await service.deleteTemplate('House style');
    expect(await find('House style')).toBeUndefined();
  }, 'ann'));

it('gives each template a name of its own that every system accepts', () =>
  runWithTestIdentity(async () => {
    const { addFile } = setUp();
    const names = ['con.pptx', ' .hidden..pptx', '季度 👩‍💻.pptx', `${'😀'.repeat(60)}.pptx`];
    const added = await Promise.all(names.map((name) => addFile(name)));
    expect(added).toEqual(['Template con', 'hidden', '季度 👩‍💻', '😀'.repeat(35)]);
    const same = await Promise.all(['Same.pptx', 'SAME.pptx'].map((name) => addFile(name)));
    expect(same.map((name) => name.toLowerCase()).toSorted()).toEqual(['same', 'same 2']);
  }, 'gus'));

it('adds nothing for a user who has signed out meanwhile', async () => {
  let user: string | undefined = 'hal';
  onTestFinished(followTestIdentity(() => (user ? testIdentityScope(user) : undefined)));
  await runWithChatIdentityScope(testIdentityScope(user), async () => {
    const { addFile } = setUp(() => (user = undefined));
    await expect(addFile('Late.pptx')).rejects.toThrow('IDENTITY');
    expect(readdirSync(getSlidesTemplatesPath())).toEqual([]);
  });
});

it('refuses files that are no presentation, and leaves nothing of them', () =>
  runWithTestIdentity(async () => {
    const { service, folder, addFile } = setUp();
    const macros = contentTypes('vnd.ms-powerpoint.presentation.macroEnabled.main+xml');
    await expect(addFile('Macros.pptx', macros)).rejects.toThrow('SLIDES_TEMPLATE_FILE_INVALID');
    writeFileSync(path.join(folder, 'Letter.pptx'), 'Dear Ann');
    await expect(service.addFile(path.join(folder, 'Letter.pptx'))).rejects.toThrow(
      'SLIDES_TEMPLATE_FILE_INVALID',
    );
    expect(readdirSync(getSlidesTemplatesPath())).toEqual([]);
  }, 'bob'));

it('never changes the templates of the application, which a namesake hides', () =>
  runWithTestIdentity(async () => {
    const { service } = setUp();
    const readonly = "Template 'training' is readonly and cannot be";
    await expect(service.deleteTemplate('training')).rejects.toThrow(`${readonly} deleted.`);
    await expect(service.renameTemplate('training', 'x')).rejects.toThrow(`${readonly} renamed.`);
    await expect(service.deleteTemplate('nothing')).rejects.toThrow("'nothing' not found.");
    for (const name of ['../training', '.draft', 'a/b', 'con', '']) {
      await expect(service.deleteTemplate(name)).rejects.toThrow('SLIDES_TEMPLATE_NAME_INVALID');
    }
    const own = path.join(getSlidesTemplatesPath(), 'training');
    mkdirSync(own, { recursive: true });
    writeFileSync(path.join(own, 'TEMPLATE.md'), '---\ndescription: Ours\ndescription_zh:\n---\n');
    const find = async () =>
      (await service.listForSelector('zh-CN')).filter(({ id }) => id === 'training');
    expect(await find()).toMatchObject([{ source: 'user', description: 'Ours' }]);
    await service.deleteTemplate('training');
    expect(await find()).toMatchObject([{ source: 'builtin', hasPresentation: true }]);
  }, 'cleo'));

it('reads sample pages only from the template, and fits them to their frame', () =>
  runWithTestIdentity(async () => {
    setUp();
    expect(await readReferenceHtml('training', 'slides/1.html')).toContain(
      'class="slide is-active"',
    );
    expect(await readReferenceHtml('training', 'slides/99.html')).toBeNull();
    for (const file of ['../x', '/etc/passwd', 'a..b']) {
      await expect(readReferenceHtml('training', file)).rejects.toThrow(
        `Invalid reference path: '${file}'.`,
      );
    }
    const page = sanitizeHtmlForPreview(
      '<SCRIPT>x</SCRIPT><section class="intro"></section><section class="slide"></section>',
    );
    expect(page).toMatch(/^<style data-dovri-slides-preview>/);
    expect(page).toMatch(/<section class="intro"><\/section><section class="slide"><\/section>$/);
    // None of these may keep the main process busy for minutes.
    for (const part of ['<script ', '@font-face ', '<section ', '<section class="', '</script']) {
      expect(sanitizeHtmlForPreview(part.repeat(200_000))).toContain(part);
    }
  }, 'dan'));

it('reads the fields at the beginning of a description', () => {
  expect(
    parseFrontmatter('---\r\ntags: [ a, , b ]\r\nno field\r\nurl: http://x\r\n---\r\n'),
  ).toEqual({
    tags: ['a', 'b'],
    url: 'http://x',
  });
  expect(parseFrontmatter('\n---\na: 1\n---\n')).toBeNull();
});

it('tells the agent how to use the attached template', () =>
  runWithTestIdentity(async () => {
    const { service } = setUp();
    const [template] = await service.listForSelector('en');
    const instruct = (filePath: string) =>
      remindOfSlidesTemplate({
        parts: [{ type: 'data-file', data: { filePath } }],
      } as unknown as Parameters<typeof remindOfSlidesTemplate>[0]);
    const { reminderText } = await instruct(template!.attachment.path);
    expect(reminderText).toContain(`edit ${JSON.stringify(template!.attachment.path)} --to`);
    expect(await instruct('/home/ann/training/template.pptx')).toEqual({});
    const deleted = path.join(getSlidesTemplatesPath(), 'House style/template.pptx');
    expect((await instruct(deleted)).reminderText).toContain('"House style"');
  }, 'eve'));

it('keeps what an agent has prepared as a draft until the user saves it', () =>
  runWithTestIdentity(async () => {
    const { service, folder, addFile } = setUp();
    const { subChatId, chatId } = createTestConversation({ owner: 'fay', worktreePath: folder });
    const { call } = createTestCapabilities(
      (context) =>
        new SlidesTemplateCapabilities({
          service: () => service,
          announce: () => {},
          log: silentLogger,
        }).register(context),
      { sourceChatId: chatId, subChatId },
    );
    const add = (params: object) => call('nuvikwork.slides_templates', 'add', { ...params });
    writeTree(path.join(folder, 'design'), {
      'TEMPLATE.md': '---\nname: x\n---\nBlue.',
      'template.json': '{"referenceSlides":[{"file":"1.html"}]}',
      '1.html': '<section class="slide">Hello</section>',
    });
    expect(await add({ name: 'Blue', folder: 'design' })).toMatchObject({ success: true });
    expect(await add({ name: 'Other', folder: '..' })).toMatchObject({ success: false });
    expect(await readDraftReferenceHtml('.Blue', '1.html')).toContain('Hello');
    expect(await service.listDrafts('en')).toMatchObject([{ id: '.Blue', title: 'Blue' }]);
    const own = async () =>
      (await service.listForSelector('en')).flatMap(({ id, source }) =>
        source === 'user' ? [id] : [],
      );
    // A file of the same name does not replace the draft.
    expect(await addFile('Blue.pptx')).toBe('Blue 2');
    expect(await own()).toEqual(['Blue 2']);
    expect(await service.commitTemplateDraft('.Blue')).toBe('Blue');
    expect(await own()).toEqual(expect.arrayContaining(['Blue', 'Blue 2']));
    await expect(service.commitTemplateDraft('.Blue')).rejects.toThrow(
      "Template draft '.Blue' not found.",
    );
  }, 'fay'));

it('copies the templates of earlier versions once, without links', async () => {
  const folder = temporaryDirectory();
  const at = (...names: string[]) => path.join(folder, ...names);
  writeTree(at('old'), { 'House style/TEMPLATE.md': 'old', 'Ours/TEMPLATE.md': 'old' });
  writeTree(at('new'), { 'Ours/TEMPLATE.md': 'new' });
  symlinkSync('../../secret', at('old/House style/link'));
  const migrate = () => migrateLegacySlidesTemplates(at('old'), at('new'), at('state.json'));
  await migrate();
  expect(readdirSync(at('new/House style'))).toEqual(['TEMPLATE.md']);
  expect(readFileSync(at('new/Ours/TEMPLATE.md'), 'utf8')).toBe('new');
  rmSync(at('new/House style'), { recursive: true });
  await migrate();
  expect(readdirSync(at('new'))).toEqual(['Ours']);
});
