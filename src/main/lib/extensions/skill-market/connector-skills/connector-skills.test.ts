import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { zipSync } from 'fflate';
import { expect, test } from 'vitest';
import { JsonStateFile } from '#main/lib/system/json-state-file.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createSkillIconUrl } from '#shared/extension-market/skill-asset.ts';
import { RecoveredRoots } from '../../plugins/package/recovered-roots.ts';
import { SkillIconCache } from '../icons/icon-cache.ts';
import { serveSkillIcon } from '../icons/skill-asset-scheme.ts';
import { InstallServiceImpl } from '../install/install-service.ts';
import { SkillPackageCache } from '../install/package-cache.ts';
import { ConnectorSkills } from './connector-skills.ts';
import { migrationStateSchema, removeFileOrganizerSkill } from './file-organizer-removal.ts';

const owner = { connectorId: 'connector.mail', serverId: 'mail' };

function openConnectorSkills() {
  const home = temporaryDirectory();
  const userRoot = path.join(home, 'skills');
  const withRootWrite = <Result>(_root: string, write: () => Promise<Result>) => write();
  const zip = zipSync({
    '__MACOSX/SKILL.md': Buffer.from(''),
    'mail/SKILL.md': Buffer.from('---\nname: mail\ndescription: Mails\n---\n'),
  });
  const installer = new InstallServiceImpl({
    cache: new SkillPackageCache({ getDirectory: () => path.join(home, 'packages'), log }),
    getUserRoot: () => userRoot,
    getBuiltinRoots: () => [],
    withRootWrite,
    fetch: async () => new Response(new Uint8Array(zip)),
    moveToTrash: async () => {},
    approvals: { approvePackageDirectory: async () => undefined },
    recovered: new RecoveredRoots(),
    log,
  });
  const skills = new ConnectorSkills({
    installer,
    getUserRoot: () => userRoot,
    withRootWrite,
    formatError: (message) => message,
    log,
  });
  return { skills, userRoot };
}

const item = (id: string, skillConfig: object = {}) => ({
  id,
  type: 'skill',
  skillConfig: { downloadUrl: 'https://files.example/mail.zip', version: ' ', ...skillConfig },
});

test("a connector's skills come and go with it, and leave the user's own alone", async () => {
  const { skills, userRoot } = openConnectorSkills();
  const own = path.join(userRoot, 'own');
  mkdirSync(own, { recursive: true });
  writeFileSync(path.join(own, 'SKILL.md'), '---\nname: own\n---\n');
  const items = [item('mail'), item('own'), item('../x'), item('lost', { downloadUrl: '' })];
  const request = { ...owner, items, allowReplacement: false, assertCurrentScope: () => {} };
  expect(await skills.installConnectorBundledSkills(request)).toEqual({
    installed: ['mail'],
    skipped: [],
    warnings: [
      {
        skillId: 'own',
        message: 'Skill folder already exists with a different source: own',
        reason: 'conflict',
      },
      { skillId: '../x', message: 'Invalid bundled skill id: ../x', reason: 'install-failed' },
      {
        skillId: 'lost',
        message: 'Missing bundled skill downloadUrl: lost',
        reason: 'install-failed',
      },
    ],
  });
  expect(readFileSync(path.join(userRoot, 'mail/SKILL.md'), 'utf8')).toContain('version: 0.0.0');
  const again = await skills.installConnectorBundledSkills({ ...request, items: [item('mail')] });
  expect(again.skipped).toEqual(['mail']);

  // The market no longer lists the skill, but its document still names the connector.
  const removal = await skills.uninstallConnectorBundledSkills({ ...owner, items: [item('own')] });
  expect(removal).toEqual({ removed: ['mail'], skipped: ['own'], warnings: [] });
  expect(existsSync(own)).toBe(true);
});

const png = Buffer.from('89504e470d0a1a0a0000', 'hex');

test('only images become icons, each under the address that it was asked for', async () => {
  const requested: string[] = [];
  const icons = new SkillIconCache({
    getDirectory: () => directory,
    fetch: async (url) => {
      requested.push(url as string);
      const [, hops = 0] = /(\d)$/.exec(url as string) ?? [];
      if (Number(hops) > 0) {
        const location = (url as string).replace(/\d$/, String(Number(hops) - 1));
        return new Response('', { status: 302, headers: { location } });
      }
      const isPage = (url as string).includes('page');
      return new Response(isPage ? '<script>alert(1)</script>' : new Uint8Array(png));
    },
    log,
  });
  const directory = temporaryDirectory();
  const first = await icons.getCachedIconPath('mail', 'https://icons.example/5');
  expect(first).toContain(createSkillIconUrl('mail'));
  expect(requested).toHaveLength(6);
  expect(await icons.getCachedIconPath('mail', 'https://icons.example/5')).toBe(first);
  expect(requested).toHaveLength(6);
  expect(await icons.getCachedIconPath('mail', 'https://icons.example/new')).not.toBe(first);
  for (const [id, url] of [
    ['other', 'https://icons.example/6'],
    ['other', 'https://icons.example/page.png'],
    ['../mail', 'https://icons.example/new'],
    ['other', ''],
  ] as const) {
    expect(await icons.getCachedIconPath(id, url)).toBeNull();
  }
  const serve = (url: string) =>
    serveSkillIcon(url, (skillId) => icons.getCachedIconFilePathById(skillId));
  const served = await serve(createSkillIconUrl('mail', 'x'));
  expect(served.headers.get('content-type')).toBe('image/png');
  expect(served.headers.get('x-content-type-options')).toBe('nosniff');
  expect((await serve(createSkillIconUrl('../mail'))).status).toBe(404);
  expect((await serve('skill-asset://other/mail')).status).toBe(400);
});

test('the retired skill is removed once', async () => {
  const managedRoot = temporaryDirectory();
  const retired = path.join(managedRoot, 'file-organizer');
  mkdirSync(retired);
  const state = new JsonStateFile({
    file: path.join(managedRoot, 'state.json'),
    schema: migrationStateSchema,
    initial: () => ({}),
  });
  await removeFileOrganizerSkill({ state, managedRoot, log });
  expect(existsSync(retired)).toBe(false);
  expect(Object.values(await state.read())).toMatchObject([{ migratedItems: ['file-organizer'] }]);
  mkdirSync(retired);
  await removeFileOrganizerSkill({ state, managedRoot, log });
  expect(existsSync(retired)).toBe(true);

  await state.update(() => ({}));
  const document = '---\nname: files\ndescription: Mine\ninstall_method: create\n---\n';
  writeFileSync(path.join(retired, 'SKILL.md'), document);
  await removeFileOrganizerSkill({ state, managedRoot, log });
  expect(existsSync(retired)).toBe(true);
  expect(Object.values(await state.read())).toMatchObject([{ migratedItems: [] }]);
});
