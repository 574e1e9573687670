import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { CliBundle } from '#main/lib/mcp/markets/managed-cli/bundle-store.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { bundleMarks, ToolSkills } from './tool-skills.ts';

/** Returns a tool whose maker calls the folder of its skill "usage", as others do. */
function createBundle(command: string, text = `Run ${command}.`): CliBundle {
  const root = temporaryDirectory();
  writeSkill(path.join(root, 'skills/usage'), text);
  const runtime = { logicalCommand: command };
  return { root, manifest: { name: command, runtime, skills: [{ folder: 'skills/usage' }] } };
}

function writeSkill(directory: string, text: string): void {
  mkdirSync(directory, { recursive: true });
  const document = `---\nname: usage\ndescription: Explains it.\n---\n${text}`;
  writeFileSync(path.join(directory, 'SKILL.md'), document);
}

test('each tool has its skill, whatever the skills of others are called', async () => {
  const root = temporaryDirectory();
  const skills = new ToolSkills({
    getRoot: () => root,
    withRootWrite: (_root, write) => write(),
    announceChange() {},
    switchedOff: { read: () => [], write() {} },
  });
  const install = async (command: string, text?: string) => {
    await skills.installBundle(command, createBundle(command, text), () => {});
    return skills.listNames(bundleMarks(command));
  };
  expect(await install('crm')).toEqual(['usage']);
  expect(await install('erp')).toEqual(['erp-usage']);
  await skills.removeBundle('crm');
  // An update keeps the name, and a skill of the user its place.
  writeSkill(path.join(root, 'usage'), 'My own notes');
  expect(await install('erp', 'Run erp with care.')).toEqual(['erp-usage']);
  expect(await install('crm')).toEqual(['crm-usage']);
  const names = Array.from((await skills.list({})).keys());
  expect(names.toSorted()).toEqual(['crm-usage', 'erp-usage', 'usage']);
});
