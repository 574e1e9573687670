import {
  mkdirSync,
  readdirSync,
  readFileSync,
  symlinkSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { openPlugins } from '#main/lib/extensions/plugins/test/service.ts';
import { PluginSelections } from '#main/lib/extensions/plugin-market/plugin-selections.ts';
import { RecoveredRoots } from '#main/lib/extensions/plugins/package/recovered-roots.ts';
import { InstallServiceImpl } from '#main/lib/extensions/skill-market/install/install-service.ts';
import { SkillPackageCache } from '#main/lib/extensions/skill-market/install/package-cache.ts';
import { SkillUploads } from '#main/lib/extensions/skill-market/upload/skill-uploads.ts';
import {
  injectMetadataToSkillMd,
  updateSkillMd,
} from '#main/lib/extensions/skills/skill-document.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { runWithTestIdentity } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { ImportControl } from '../workflow/import-control.ts';
import { ResourceImport } from './resource-import.ts';
import { listPluginFolders, listSkillFolders } from './source-resources.ts';

function setUp() {
  const { directories, service, roots } = openPlugins();
  const [source, target] = [temporaryDirectory(), temporaryDirectory()];
  const unused = async () => Promise.reject(new Error('Only skills are imported'));
  const installer = new InstallServiceImpl({
    cache: new SkillPackageCache({ getDirectory: temporaryDirectory, log }),
    getUserRoot: () => target,
    getBuiltinRoots: () => [],
    withRootWrite: (_root, write) => write(),
    fetch,
    moveToTrash: unused,
    approvals: { approvePackageDirectory: async () => undefined },
    recovered: new RecoveredRoots(),
    log,
  });
  const uploads = new SkillUploads({
    choose: unused,
    installer,
    skills: {
      getInstalledSkillDirectory: (folderName) => path.join(target, folderName),
      injectMetadataToSkillMd,
    },
    captureScope: () => undefined,
  });
  const selections = new PluginSelections({
    choose: unused,
    directories,
    approvals: { approvePackageDirectory: async () => undefined },
    withSourceWrite: (_root, write) => write(),
    announceInstall: async () => undefined,
    moveToTrash: unused,
    fetch,
    log,
  });
  return {
    target,
    roots,
    service,
    write(file: string, text: string): string {
      const absolute = path.join(source, file);
      mkdirSync(path.dirname(absolute), { recursive: true });
      writeFileSync(absolute, text);
      return absolute;
    },
    findSkills: async () => ({ skills: await listSkillFolders(source), plugins: [] }),
    findPlugins: async () => ({
      skills: [],
      plugins: await listPluginFolders(
        ['market/office-1.2', 'own/office-1.2', 'own/nameless'].map((name) =>
          path.join(source, name),
        ),
      ),
    }),
    resources: new ResourceImport({
      uploads,
      selections,
      connectors: {
        importMcpConfig: unused,
        inspectMcpConfigImport() {
          throw new Error('Only skills are imported');
        },
      },
      async listSkills() {
        const skills = await listSkillFolders(target);
        return skills.map(({ directory, name }) => ({
          folderName: path.basename(directory),
          name,
        }));
      },
      listPlugins: () => service.listInstalled(),
      switchOffSkill: (folderName) =>
        updateSkillMd(path.join(target, folderName), { disabled: true }),
    }),
  };
}

function createRun() {
  const imported: string[] = [];
  const issues: string[] = [];
  return {
    imported,
    issues,
    control: new ImportControl(),
    onProgress: () => {},
    onImported: (kind: string) => imported.push(kind),
    addIssue: ({ item, code }: { item: string; code: string }) => issues.push(`${item} ${code}`),
  };
}

test('imports whole skills or none, and says why one did not come', () =>
  runWithTestIdentity(async () => {
    const { target, write, findSkills, resources } = setUp();
    write('plain/SKILL.md', '---\nname: plain\n---\nUse tables.\n');
    const other = write('plain/notes/a.md', 'A');
    symlinkSync('/etc/passwd', path.join(path.dirname(other), 'link'));
    write('colon/SKILL.md', '---\nname: colon\ndescription: Reports: weekly\n---\nText\n');
    write('twin/SKILL.md', '---\nname: PLAIN\ndescription: x\n---\nText\n');
    write('huge/SKILL.md', '---\nname: huge\ndescription: x\n---\nText\n');
    truncateSync(write('huge/video.mp4', ''), 200 * 1024 ** 2);
    write('no-skill/readme.md', 'x');

    const found = await resources.list(await findSkills());
    expect(found.map(({ id, state }) => `${id} ${state}`)).toEqual([
      'colon new',
      'huge new',
      'no-skill unusable',
      'plain new',
      'twin new',
    ]);
    const { imported, issues, ...run } = createRun();
    const wanted = found.filter(({ state }) => state === 'new');
    await resources.importChosen(await findSkills(), wanted, run);
    expect(imported).toEqual(['skill', 'skill']);
    expect(issues).toEqual(['huge RESOURCE_TOO_LARGE', 'PLAIN RESOURCE_EXISTS']);
    expect(readdirSync(target, { recursive: true, encoding: 'utf8' }).toSorted()).toEqual([
      'colon',
      'colon/SKILL.md',
      'plain',
      'plain/SKILL.md',
      'plain/notes',
      'plain/notes/a.md',
    ]);
    expect((await resources.list(await findSkills()))[0]).toMatchObject({ state: 'exists' });

    run.control.cancel();
    await expect(resources.importChosen(await findSkills(), wanted, run)).rejects.toMatchObject({
      code: 'IMPORT_CANCELLED',
    });
  }));

test('knows again what it has imported under another name, and leaves it switched off', () =>
  runWithTestIdentity(async () => {
    const { target, roots, service, write, findSkills, findPlugins, resources } = setUp();
    write('My Skill/SKILL.md', '---\nname: mine\ndescription: x\ndisabled: true\n---\nText\n');
    write('own/office-1.2/.dovri-plugin/plugin.json', '{"name":"office","version":"1.2.0"}');
    write('market/office-1.2/.dovri-plugin/plugin.json', '{"name":"office","version":"1.0.0"}');
    write('own/nameless/.dovri-plugin/plugin.json', '{}');
    for (const find of [findSkills, findPlugins]) {
      const { imported, issues, ...run } = createRun();
      const list = async () => resources.list(await find());
      const wanted = (await list()).filter(({ state }) => state === 'new');
      expect(wanted).toHaveLength(1);
      await resources.importChosen(await find(), wanted, run);
      expect([imported, issues]).toEqual([[wanted[0]!.kind], []]);
      expect((await list()).map(({ state }) => state)).not.toContain('new');
    }
    expect(readFileSync(path.join(target, 'My-Skill/SKILL.md'), 'utf8')).toContain(
      'disabled: true',
    );
    expect(readdirSync(roots.custom)).toContain('office');
    expect(await service.listInstalledUnified()).toMatchObject([
      { folderName: 'office', version: '1.2.0', disabled: true },
    ]);
  }));
