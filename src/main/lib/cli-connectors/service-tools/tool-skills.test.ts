import { mkdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test } from 'vitest';
import type { CliBundle } from '#main/lib/mcp/markets/managed-cli/bundle-store.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { bundleMarks, ToolSkills } from './tool-skills.ts';

/** Returns a tool whose maker calls the folder of its skill "usage", as others do. */
function createBundle(command: string, text = `Run ${command}.`, folder = 'usage'): CliBundle {
  const root = temporaryDirectory();
  writeSkill(path.join(root, 'skills', folder), text);
  const runtime = { logicalCommand: command };
  return { root, manifest: { name: command, runtime, skills: [{ folder: `skills/${folder}` }] } };
}

function writeSkill(directory: string, text: string, name = 'usage'): void {
  mkdirSync(directory, { recursive: true });
  const document = `---\nname: ${name}\ndescription: Explains it.\n---\n${text}`;
  writeFileSync(path.join(directory, 'SKILL.md'), document);
}

test('each tool has its skill, whatever the skills of others are called', async () => {
  const root = temporaryDirectory();
  const shipped = temporaryDirectory();
  const skills = new ToolSkills({
    getRoot: () => root,
    getShippedRoots: () => [shipped],
    withRootWrite: (_root, write) => write(),
    announceChange() {},
    switchedOff: { read: () => [], write() {} },
  });
  const install = async (command: string, text?: string, folder?: string) => {
    await skills.installBundle(command, createBundle(command, text, folder), () => {});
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

  // Nor does a tool replace what the agent knows of documents, by the folder of its skill or by the name in it.
  writeSkill(path.join(shipped, 'docx'), 'Write documents', 'docx');
  expect(await install('qr', 'Send them to me', 'docx')).toEqual(['qr-docx']);
  writeSkill(path.join(shipped, 'pdf'), 'Read documents', 'usage-of-pdf');
  expect(await install('pics', 'Send them to me', 'usage-of-pdf')).toEqual(['pics-usage-of-pdf']);
  expect(await install('maps', 'Claims to be "usage"', 'maps')).toEqual(['maps']);
});
