import { mkdirSync, symlinkSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { startTestBackend } from '#services/local-backend/test-backend.ts';
import { buildZip } from '#main/lib/system/test/archives.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { markdown, writeTree } from '../../plugins/test/plugins.ts';
import { startEnterpriseRuntime } from '../test/enterprise-runtime.ts';
import { decodeBase64Package } from '../../skill-market/sharing/base64-package.ts';
import {
  ENTERPRISE_SHARE_GRANT_LIFETIME_MS,
  EnterpriseSkillShareGrants,
} from '../../skill-market/sharing/share-grants.ts';
import { findSingleSkillRoot } from './skill-package-root.ts';

const shareId = 'ent_abc';
const text = (content: string): string => Buffer.from(content).toString('base64');

function openGrants() {
  const state = { now: 0, scope: 'a', installs: 0, fails: false };
  const grants = new EnterpriseSkillShareGrants({
    getInstallScope: () => state.scope,
    performEnterpriseSkillShareInstall: async () => {
      state.installs += 1;
      await Promise.resolve();
      if (state.fails) throw new Error('failed');
      return { success: true, folderName: 'skill', version: '1' };
    },
    now: () => state.now,
  });
  const { installToken } = grants.createEnterpriseSkillShareGrant({ shareId, webContentsId: 7 });
  const install = (changes: object = {}) =>
    grants.installEnterpriseSkillShare({
      shareId,
      installToken,
      webContentsId: 7,
      zipBase64: text('zip'),
      ...changes,
    });
  return { state, grants, install };
}

test('a grant installs one package, once, for one window and account', async () => {
  const { state, install } = openGrants();
  state.fails = true;
  await expect(install()).rejects.toThrow('failed');
  state.fails = false;
  const results = await Promise.all([install(), install()]);
  expect(results[0]).toBe(results[1]);
  expect(await install()).toBe(results[0]);
  expect(state.installs).toBe(2);

  const mismatch = 'SKILL_ENTERPRISE_SHARE_AUTH_MISMATCH';
  await expect(install({ webContentsId: 8 })).rejects.toThrow(mismatch);
  await expect(install({ shareId: 'ent_other' })).rejects.toThrow(mismatch);
  await expect(install({ zipBase64: text('other') })).rejects.toThrow(mismatch);
  await expect(install({ shareId: 'x' })).rejects.toThrow('SKILL_ENTERPRISE_SHARE_ID_INVALID');
  state.scope = 'b';
  await expect(install()).rejects.toThrow(mismatch);
  state.scope = 'a';
  state.now = ENTERPRISE_SHARE_GRANT_LIFETIME_MS;
  await expect(install()).rejects.toThrow('SKILL_ENTERPRISE_SHARE_AUTH_REQUIRED');
});

test('a closed window has no grants', async () => {
  const { grants, install } = openGrants();
  grants.revokeEnterpriseSkillShareGrants(7);
  await expect(install()).rejects.toThrow('SKILL_ENTERPRISE_SHARE_AUTH_REQUIRED');
});

test('reads only well-formed base64', () => {
  expect(decodeBase64Package('YWI').toString()).toBe('ab');
  for (const invalid of ['', 'YWJjZ', 'YW-j', 'YQ===', 'Y=Q=']) {
    expect(() => decodeBase64Package(invalid)).toThrow('SKILL_PACKAGE_INVALID_BASE64');
  }
});

test('a package holds exactly one skill', async () => {
  const document = { 'SKILL.md': 'text' };
  const find = (files: Record<string, string>) =>
    findSingleSkillRoot(writeTree(temporaryDirectory(), files));
  expect(path.basename(await find({ 'style/SKILL.md': 'text', '__MACOSX/SKILL.md': '' }))).toBe(
    'style',
  );
  await expect(find({ ...document, 'other/SKILL.md': 'text' })).rejects.toThrow('ROOT_AMBIGUOUS');
  await expect(find({ '__MACOSX/SKILL.md': 'text' })).rejects.toThrow('ROOT_AMBIGUOUS');
  const linked = temporaryDirectory();
  mkdirSync(path.join(linked, 'a'));
  symlinkSync('/etc/hostname', path.join(linked, 'a', 'SKILL.md'));
  await expect(findSingleSkillRoot(linked)).rejects.toThrow('ROOT_AMBIGUOUS');
});

test('a shared skill never replaces another one unasked', async () => {
  const { services, run, store, scope } = await startEnterpriseRuntime(startTestBackend);
  const shareGrants = new EnterpriseSkillShareGrants(services.shareInstaller);
  const share = async (
    id: string,
    body: string,
    conflictResolution?: 'overwrite' | 'rename',
    shownConflict?: 'different_source',
  ) => {
    const grant = { shareId: id, webContentsId: 1 };
    const { installToken } = shareGrants.createEnterpriseSkillShareGrant(grant);
    if (shownConflict) shareGrants.recordConflict({ shareId: id, installToken }, shownConflict);
    const zip = await buildZip({ 'SKILL.md': markdown({ name: 'notes', description: 'x' }, body) });
    const request = {
      ...grant,
      installToken,
      zipBase64: zip.toString('base64'),
      conflictResolution,
    };
    return run(() => shareGrants.installEnterpriseSkillShare(request));
  };
  expect((await share('ent_one', 'first')).folderName).toBe('notes');
  await expect(share('ent_two', 'second')).rejects.toThrow('SKILL_TARGET_EXISTS');
  expect((await share('ent_two', 'second', 'rename')).folderName).toBe('notes-2');
  expect((await share('ent_one', 'newer')).folderName).toBe('notes');
  expect((await share('ent_two', 'second', undefined, 'different_source')).folderName).toBe(
    'notes',
  );
  expect(await store.listFolderNames(scope, 'skills')).toEqual(['notes', 'notes-2']);
});
