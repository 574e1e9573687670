import { readdirSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import { installTestIdentity, testIdentityScope } from '#test/identity.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { markdown, salesKit, writeTree } from '../plugins/test/plugins.ts';
import { openPlugins } from '../plugins/test/service.ts';
import { resolveIdentitySkillMentions } from './skill-mentions.ts';

const staged = (files: Record<string, string | object>): string =>
  writeTree(temporaryDirectory(), files);

test('keeps each identity to its own packages, and a failed update keeps the old one', async () => {
  const { extensions, scope } = openPlugins();
  const skill = staged({ 'SKILL.md': markdown({ name: 'house-style' }) });
  const directory = await extensions.publish(scope, 'skills', 'style', skill);
  await expect(
    extensions.publish(scope, 'skills', 'style', path.join(skill, 'missing')),
  ).rejects.toThrow('ENOENT');
  expect(readdirSync(directory)).toEqual(['SKILL.md']);
  expect(await extensions.find(scope, 'skills', 'style')).toBe(directory);
  expect(await extensions.find(scope, 'plugins', 'style')).toBeUndefined();
  for (const name of ['', '.', '..', 'a/b']) {
    await expect(extensions.remove(scope, 'skills', name)).rejects.toThrow('Invalid skill folder');
  }

  const release = extensions.setActivationCheck((_scope, kind) => kind !== 'skills');
  expect(await extensions.listFolderNames(scope, 'skills')).toEqual([]);
  expect(await extensions.find(scope, 'skills', 'style')).toBeUndefined();
  release();

  const signOut = installTestIdentity('other');
  expect(await extensions.listFolderNames(testIdentityScope('other'), 'skills')).toEqual([]);
  await expect(extensions.listFolderNames(scope, 'skills')).rejects.toThrow('IDENTITY_SCOPE_STALE');
  signOut();
  expect(await extensions.remove(scope, 'skills', 'style')).toBe(true);
  expect(await extensions.remove(scope, 'skills', 'style')).toBe(false);
});

test('resolves a mention only if it names exactly one skill', async () => {
  const { extensions, scope } = openPlugins();
  const publishSkill = (folder: string, name: string) =>
    extensions.publish(scope, 'skills', folder, staged({ 'SKILL.md': markdown({ name }) }));
  await publishSkill('style', 'house-style');
  await publishSkill('a', 'twice');
  await publishSkill('b', 'twice');
  await publishSkill('报告', 'report');
  await extensions.publish(scope, 'plugins', 'kit', staged(salesKit()));
  const names = ['house-style', 'style', 'twice', 'kit:quotes', 'kit', 'unknown', '报告'];
  const found = await resolveIdentitySkillMentions(scope, names, extensions);
  expect(Object.fromEntries(found)).toMatchObject({
    'house-style': 'house-style',
    style: 'house-style',
    twice: null,
    'kit:quotes': 'kit-quotes',
    kit: null,
    unknown: null,
  });
  expect(found.get('报告')).toBe('report');
});
