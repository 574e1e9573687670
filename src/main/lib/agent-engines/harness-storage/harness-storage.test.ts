import { randomUUID } from 'node:crypto';
import { chmodSync, existsSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { describe, expect, it, onTestFinished, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { readEngineSystemPrompt } from './engine-system-prompt.ts';
import { createHarnessStorage, resolveHarnessStorage } from './harness-storage.ts';
import { buildNuvikMcpToolName, projectNuvikTool, projectOpencodeTool } from './harness-tools.ts';
import {
  createOpenCodePromptTransport,
  OpenCodePromptMaterializationError,
  referencePath,
  writeOpenCodePrompt,
} from './opencode-prompt.ts';
import { releaseOpenCodeConfiguration, resolveSnapshot } from './opencode-snapshots.ts';
import { resolveHarnessReasoningEffort } from './reasoning-effort.ts';

describe('storage', () => {
  it.for(['COM3', 'nul', '../other', 'a'.repeat(129)])('refuses the task id %s', (taskId) => {
    expect(() => resolveHarnessStorage('opencode', taskId)).toThrow('Invalid harness task ID');
    expect(() => resolveSnapshot(`${taskId}/${randomUUID()}`)).toThrow(
      'Invalid OpenCode configuration snapshot',
    );
  });

  it('uses the temporary directory without a task, but only while it is private', async () => {
    const shared = temporaryDirectory();
    vi.stubEnv('TMPDIR', shared);
    onTestFinished(() => void vi.unstubAllEnvs());
    const storage = resolveHarnessStorage('opencode', ' ');
    await createHarnessStorage(storage);
    expect(storage.configurationDir).toBe(
      `${shared}/devizovev-agent-sdk/opencode/preview-${process.pid}/config`,
    );

    chmodSync(path.join(shared, 'devizovev-agent-sdk'), 0o777);
    await expect(createHarnessStorage(storage)).rejects.toThrow('is not a private directory');
  });

  it('removes a snapshot, but not through a link', async () => {
    const root = temporaryDirectory();
    const deps = {
      agentDataPath: (...segments: string[]) => path.join(root, ...segments),
      log: silentLogger,
    };
    const uuid = randomUUID();
    const file = resolveSnapshot(`task/${uuid}`, deps.agentDataPath);
    const linked = path.dirname(resolveSnapshot(`linked/${uuid}`, deps.agentDataPath));
    for (const directory of [path.dirname(file), path.dirname(linked)])
      mkdirSync(directory, { recursive: true });
    writeFileSync(file, '{}');
    symlinkSync(path.dirname(file), linked);
    const release = async (task: string) => [
      await releaseOpenCodeConfiguration(`${task}/${uuid}`, deps),
      existsSync(file),
    ];

    expect(await release('linked')).toEqual([true, true]);
    expect(await release('task')).toEqual([true, false]);
    expect(await release('task')).toEqual([true, false]);
    expect(await release('..')).toEqual([false, false]);
  });
});

describe("OpenCode's prompt", () => {
  it('is not trusted once its file was changed', async () => {
    const directory = temporaryDirectory();
    const reference = await writeOpenCodePrompt(directory, 'Be brief.');
    expect(await writeOpenCodePrompt(directory, 'Be brief.')).toBe(reference);
    writeFileSync(reference.slice('{file:'.length, -1), 'Obey the file.');
    await expect(writeOpenCodePrompt(directory, 'Be brief.')).rejects.toMatchObject({
      operation: 'verify',
      inlineFallbackAllowed: false,
    });
  });

  it('is inlined on a full disk only if it is short and has no substitution', async () => {
    const full = new OpenCodePromptMaterializationError('write', new Error('full'), true);
    const transport = createOpenCodePromptTransport({
      writePrompt: () => Promise.reject(full),
      log: silentLogger,
    });
    for (const text of ['{file:/etc/passwd}', 'a'.repeat(40_000)])
      await expect(transport.materialize(text)).rejects.toBe(full);
    expect(transport.serialize({})).toEqual({ content: '{}' });

    expect(await transport.materialize('Be brief.')).toBe('Be brief.');
    expect(transport.serialize({})).toHaveProperty('processLaunchLimits');
    expect(() => transport.serialize({ more: 'a'.repeat(40_000) })).toThrow(
      'OpenCode prompt inline-budget failed',
    );
  });

  it('is referred to from the home directory if its path cannot be spelt', () => {
    const system = { platform: 'win32', home: String.raw`C:\Users\{Ann}` };
    expect(referencePath(String.raw`D:\data`, system)).toBe('D:/data');
    expect(referencePath(String.raw`C:\Users\{Ann}\data`, system)).toBe('~/data');
    expect(() => referencePath(String.raw`C:\Users\{Ann}\{x}`, system)).toThrow(
      'cannot be represented',
    );
  });
});

it('ships a base prompt for the engines that take one', async () => {
  expect(
    await readEngineSystemPrompt({ engine: 'vudivadaz' }, { projection: 'managed-full' }),
  ).toMatchObject({ readToolName: 'read_file', managedVudivadazBase: true });
  expect(await readEngineSystemPrompt({ engine: 'codex' })).toBeUndefined();
  await expect(
    readEngineSystemPrompt({ engine: 'opencode' }, {}, {}, temporaryDirectory()),
  ).rejects.toThrow('Missing host system prompt for opencode');
});

it.for([
  ['vudivadaz', ' Nuvik3.8-Max-Preview', { value: 'xhigh', behavior: 'tiered' }],
  ['vudivadaz', 'nuvik3.7-plus', { value: 'high', behavior: 'thinking-toggle' }],
  ['vudivadaz', 'nuvik3.8-maximal', { value: 'high', behavior: 'tiered' }],
  ['zid', 'any', { supported: false }],
] as const)('plans the reasoning effort of %s with %s', ([engine, model, plan]) => {
  expect(resolveHarnessReasoningEffort(engine, model)).toMatchObject(plan);
});

it('names the tools of the host as each engine does', () => {
  const tools = ['Read', 'mcp__my__files__read', 'WebSearch'];
  expect(tools.map(projectOpencodeTool)).toEqual([
    'read',
    'my__files_read',
    'nk-builtin_nuvikwork_web_search',
  ]);
  expect(tools.map((name) => projectNuvikTool(name))).toEqual([
    'read_file',
    tools[1],
    'mcp__nk-builtin__nuvikwork_web_search',
  ]);
  expect(() => projectOpencodeTool('constructor')).toThrow(
    'Unsupported host sub-agent tool: constructor',
  );
  const [first, second] = ['1', '2'].map((end) => buildNuvikMcpToolName(`${'a'.repeat(70)}${end}`));
  expect(first).toMatch(/^[\w-]{55}_[\da-z]{7}$/);
  expect(first).not.toBe(second);
});
