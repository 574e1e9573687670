import { mkdtempSync, realpathSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { describeApproval } from './approval-description.ts';
import { readToolAction } from './tool-action.ts';

async function describeCall(toolName: string, input: Record<string, unknown>) {
  const cwd = mkdtempSync(path.join(realpathSync(tmpdir()), 'approval-'));
  onTestFinished(() => rmSync(cwd, { recursive: true }));
  writeFileSync(path.join(cwd, 'old.txt'), 'one\r\n');
  writeFileSync(path.join(cwd, 'old.bin'), Buffer.from([0, 255]));
  const action = await readToolAction({ toolName, input, cwd, directory: cwd });
  const description = await describeApproval('en', { action, input, taskDirectory: cwd });
  expect(description.summary).toContain(cwd);
  return description;
}

test.each([
  ['new.txt', 'Create “new.txt”', undefined, /new file/],
  ['old.txt', 'Replace “old.txt”', 'one\r\n', /overwritten\.$/],
  ['old.bin', 'Replace “old.bin”', undefined, /only the new content is shown/],
])('a write to %s is titled %s', async (file, title, replacedText, summary) => {
  const description = await describeCall('Write', { file_path: file, content: 'two' });
  expect(description).toMatchObject({
    title,
    replacedText,
    summary: expect.stringMatching(summary),
  });
});

test.each([
  ['echo x > old.txt', 'Look at a file', 'Replace “old.txt”'],
  ['echo x >> old.txt', undefined, 'Add text to “old.txt”'],
  ['mkdir -p "Q1 reports"', undefined, 'Create the folder “Q1 reports”'],
  ['touch new.txt; curl a.example', undefined, 'Run a command on your computer'],
  ['echo $(id) > new.txt', undefined, 'Run a command on your computer'],
  ['sed -i d old.txt > new.txt', undefined, 'Run a command on your computer'],
  ['sort -o old.txt old.txt', 'Sort the list', 'Sort the list'],
])('%j, described as %j, is titled %j', async (command, description, title) => {
  expect(await describeCall('Bash', { command, description })).toMatchObject({
    title,
    subject: command,
  });
});
