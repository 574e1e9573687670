import {
  existsSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import path from 'node:path';
import { describe, expect, test } from 'vitest';
import { readPluginSnapshot } from '#main/lib/extensions/plugin-runtime/read-snapshot.ts';
import { kitFiles, writeFiles } from '#main/lib/extensions/plugin-runtime/test/plugin-fixture.ts';
import { runProgram } from '#main/lib/system/run-program.ts';
import { sha256Hex } from '#main/lib/system/digest.ts';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createEngineFixture, realEngineLaunch } from '../acp/test/engine-fixture.ts';
import { startScriptedModel } from '../acp/test/scripted-model.ts';
import { parseArgumentEnvironmentBindings } from '../availability/argument-bindings.ts';
import { resolveHarnessStorage } from '../harness-storage/harness-storage.ts';
import { extensionsDirectory, PROMPT_BINDINGS } from './contract.ts';
import {
  installVudivadazExtension,
  resolveVudivadazInstallerEntrypoint,
} from './extension-installer.ts';
import { installPluginExtensions } from './plugin-extensions.ts';
import { createPageFetch } from './program/fetch-page.ts';
import { prepareVudivadazRuntimeStorage } from './runtime-storage.ts';
import { VUDIVADAZ_RETAINED_SETTINGS_SNAPSHOT_COUNT } from './settings-files.ts';
import { projectVudivadazAgentNames, serializeVudivadazSubAgent } from './sub-agents.ts';
import {
  prepareNuvikPrompt,
  resolveVudivadazPromptBinding,
  writePromptFile,
} from './system-prompt.ts';

function writeManifest(entrypoint: string | undefined, directory = temporaryDirectory()) {
  const file = path.join(directory, 'manifest.json');
  writeFileSync(file, JSON.stringify({ engines: { vudivadaz: { entrypoint } } }));
  return { ENGINE_LOCAL_MANIFEST: file };
}

describe('the prepared files', () => {
  test('settings are never overwritten, and only the latest snapshots stay', async () => {
    const root = temporaryDirectory();
    const storage = resolveHarnessStorage('vudivadaz', 'task', (...parts) =>
      path.join(root, ...parts),
    );
    const prepare = (key: string, text: string) =>
      prepareVudivadazRuntimeStorage('task', sha256Hex(key), text, {}, storage);
    const first = await prepare('first', 'one');
    expect(await prepare('first', 'one')).toMatchObject({
      settingsWritten: true,
      subAgentsWritten: true,
    });
    expect(await prepare('first', 'two')).toMatchObject({
      settingsWritten: false,
      subAgentsWritten: false,
    });
    expect(readFileSync(first.settingsPath, 'utf8')).toBe('one');
    expect(statSync(first.settingsPath).mode & 0o777).toBe(0o600);

    const directory = path.dirname(first.settingsPath);
    for (let index = 0; index < 16; index++)
      writeFileSync(path.join(directory, `${sha256Hex(`${index}`)}.json`), '');
    const last = await prepare('last', 'three');
    expect(readdirSync(directory)).toHaveLength(VUDIVADAZ_RETAINED_SETTINGS_SNAPSHOT_COUNT + 1);
    expect([first.settingsPath, last.settingsPath, last.systemDefaultsPath].every(existsSync)).toBe(
      true,
    );
  });

  test('sub-agents get distinct, safe names, also where their texts mention each other', () => {
    const hostNames = [
      'Deep Writer',
      'deep writer!',
      'x',
      'Main',
      'C++ Reviewer',
      'Reviewer',
      '../up',
    ];
    const names = projectVudivadazAgentNames(
      Object.fromEntries(hostNames.map((name) => [name, {}])),
    );
    expect(hostNames.map((name) => names.get(name))).toEqual([
      'deep-writer',
      `deep-writer-${sha256Hex('deep writer!').slice(0, 6)}`,
      'agent',
      'main-agent',
      'c-reviewer',
      'reviewer',
      'up',
    ]);
    const agent = {
      description: 'Helps Deep Writer\n---',
      prompt: 'Ask C++ Reviewer, Reviewer or Reviewers.',
      model: 'sonnet',
      disallowedTools: [],
    };
    expect(serializeVudivadazSubAgent('up', agent, names)).toBe(
      '---\nname: "up"\ndescription: "Helps deep-writer\\n---"\nbackground: false\n---\n\nAsk c-reviewer, reviewer or Reviewers.\n',
    );
  });

  test.for([
    { args: ['--append-system-prompt=mine'] },
    { args: [], env: { nuvik_system_identity_md: '/mine' } },
    { args: [], argumentEnvironmentBindings: [PROMPT_BINDINGS.text, PROMPT_BINDINGS.file] },
    {
      args: [],
      argumentEnvironmentBindings: [{ ...PROMPT_BINDINGS.text, environmentVariable: 'MINE' }],
    },
  ])("a manifest cannot override the host's prompt: %j", (launch) => {
    expect(() => resolveVudivadazPromptBinding(launch)).toThrow('绑定冲突');
  });

  test('a prompt file is shared by parallel launches, and one that was changed is refused', async () => {
    const environment = { NUVIK_RUNTIME_DIR: temporaryDirectory() };
    const [file, same] = await Promise.all(
      [1, 2].map(() => writePromptFile(environment, 'Be brief')),
    );
    expect(same).toBe(file);
    writeFileSync(file!, 'Be rude');
    await expect(writePromptFile(environment, 'Be brief')).rejects.toThrow('does not hold');
    const managed = { args: [], env: { NUVIK_PROMPT_PROJECTION: 'managed-full' } };
    await expect(prepareNuvikPrompt(managed, environment)).rejects.toThrow('must not be empty');
  });

  test('prompts that no launch has used for long are removed', async () => {
    const environment = { NUVIK_RUNTIME_DIR: temporaryDirectory() };
    const [unused, used] = await Promise.all(
      ['Unused', 'Used'].map((text) => writePromptFile(environment, text)),
    );
    for (const file of [unused!, used!]) utimesSync(file, 0, 0);
    await Promise.all(['Used', 'New'].map((text) => writePromptFile(environment, text)));
    expect([existsSync(unused!), existsSync(used!)]).toEqual([false, true]);
  });

  test('an extension stays while a conversation may use it, however long ago it was installed', async () => {
    const nuvikHome = temporaryDirectory();
    const rootPath = writeFiles(path.join(temporaryDirectory(), 'kit'), kitFiles);
    const snapshot = await readPluginSnapshot([{ rootPath, source: 'custom' }], silentLogger);
    const [extension] = await installPluginExtensions(snapshot, nuvikHome);
    const directory = path.join(extensionsDirectory(nuvikHome), extension!.name);
    utimesSync(directory, 0, 0);
    await installPluginExtensions(snapshot, nuvikHome);
    const withoutPlugins = { plugins: [], agents: [] };
    await installPluginExtensions(withoutPlugins, nuvikHome);
    expect(existsSync(directory)).toBe(true);
    utimesSync(directory, 0, 0);
    await installPluginExtensions(withoutPlugins, nuvikHome);
    expect(existsSync(directory)).toBe(false);
  });

  test.for([
    [{}, 'argumentEnvironmentBindings 必须是数组'],
    [[[]], '[0] 必须是对象'],
    [[{ argument: ' ' }], '[0].argument 必须是非空字符串'],
    [
      [PROMPT_BINDINGS.text, { argument: '-a', environmentVariable: '1A' }],
      '[1].environmentVariable 非法',
    ],
  ] as const)('an invalid binding is named: %j', ([value, message]) => {
    expect(() => parseArgumentEnvironmentBindings('zid', value)).toThrow(message);
  });

  test.for([
    [undefined, 'is missing'],
    ['../outside.js', 'escapes its manifest root'],
    ['absent.js', 'is unavailable'],
  ] as const)('the installer entry %s is refused', async ([entry, message]) => {
    await expect(resolveVudivadazInstallerEntrypoint(writeManifest(entry))).rejects.toThrow(
      message,
    );
  });
});

describe('the program', { timeout: 60_000 }, () => {
  test('runs an approved native tool without the key, and resumes in a new process', async (context) => {
    const { open, workingDir } = createEngineFixture(realEngineLaunch('vudivadaz', context));
    const model = await startScriptedModel('openai-chat', [
      { tool: 'Bash', input: { command: 'touch original' } },
      { text: 'Apple.' },
      { status: 402, message: 'No credit' },
    ]);
    const updatedInput = { command: 'env > seen' };
    const first = await open(
      { model: model.endpoint, systemPrompt: 'You are Nuvi.' },
      async () => ({
        action: 'approve',
        updatedInput,
      }),
    );
    expect(await first.session.prompt({ text: 'Go' })).toMatchObject({ stopReason: 'end_turn' });
    expect(first.eventsOf('ToolCallStart')).toMatchObject([{ toolName: 'run_shell_command' }]);
    expect(readdirSync(workingDir)).toEqual(['seen']);
    expect(readFileSync(path.join(workingDir, 'seen'), 'utf8')).not.toContain(
      'NUVIK_MODEL_API_KEY',
    );
    expect(model.requests[0]!.body).toContain('"You are Nuvi."');
    await first.session.close();

    const withoutProxy = { ...model.endpoint, takeLastFailure: undefined };
    const { session } = await open({
      model: withoutProxy,
      resumeSessionId: first.session.harnessSessionId,
    });
    expect(await session.prompt({ text: 'More' })).toMatchObject({
      failure: { kind: 'credit-exhausted' },
    });
    expect(model.requests.at(-1)!.body).toContain('Apple.');
  });

  test("offers an installed extension's skills, and appends a prompt that comes as an argument", async (context) => {
    const launch = realEngineLaunch('vudivadaz', context);
    const bindings = { env: {}, argumentEnvironmentBindings: [PROMPT_BINDINGS.file] };
    const { open, root, deps } = createEngineFixture({ ...launch, ...bindings });
    const sourceRoot = path.join(root, 'extension');
    mkdirSync(path.join(sourceRoot, 'skills', 'minutes'), { recursive: true });
    writeFileSync(
      path.join(sourceRoot, 'skills', 'minutes', 'SKILL.md'),
      '---\nname: minutes\ndescription: Writes the minutes\n---\nText',
    );
    const environment = writeManifest(launch.args[0]);
    const nuvikHome = resolveHarnessStorage('vudivadaz', 'task', deps.agentDataPath).homeDir;
    const install = (name: string) => {
      writeFileSync(path.join(sourceRoot, 'nuvik-extension.json'), JSON.stringify({ name }));
      return installVudivadazExtension({ sourceRoot, nuvikHome }, { environment, runProgram });
    };
    await expect(install('../escape')).rejects.toThrow('Failed to install');
    await install('office');

    const pluginsDir = temporaryDirectory();
    const climbing = { name: 'climbing', mcpServers: '../kit/template.txt' };
    const sources = [kitFiles, { ...kitFiles, '.claude-plugin/plugin.json': climbing }].map(
      (files, index) => {
        const rootPath = writeFiles(path.join(pluginsDir, index === 0 ? 'kit' : 'climbing'), files);
        return { rootPath, source: 'custom' as const };
      },
    );
    const snapshot = await readPluginSnapshot(sources, silentLogger);
    const installer: typeof installVudivadazExtension = (input) =>
      installVudivadazExtension(input, { environment, runProgram });
    const installed = await installPluginExtensions(snapshot, nuvikHome, { installer });
    expect(installed).toEqual([
      { name: expect.stringMatching(/^kit-[0-9a-f]{12}$/), packageName: 'kit' },
    ]);
    expect(await installPluginExtensions(snapshot, nuvikHome)).toEqual(installed);

    const model = await startScriptedModel('openai-chat', [{ text: 'Hello.' }]);
    const { session } = await open({ model: model.endpoint, systemPrompt: 'Be brief.' });
    await session.prompt({ text: 'Hi' });
    expect(model.requests[0]!.body).toMatch(/You are Nuvik Code.*Be brief\./);
    expect(model.requests[0]!.body).toContain('Writes the minutes');
  });
});

test('reads web pages from public servers only, whatever variables the user has set', async () => {
  const fetchPage = createPageFetch({ NODE_USE_ENV_PROXY: '1' });
  await expect(fetchPage('http://127.0.0.1:4000/')).rejects.toThrow('local network');
});
