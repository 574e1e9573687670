import { execFileSync } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import path from 'node:path';
import { expect, test, vi } from 'vitest';
import { silentLogger } from '#shared/logger.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { PluginCatalogEvents } from '../../plugins/catalog-events.ts';
import type { RuntimeHook } from '../snapshot.ts';
import { kitFiles, writeFiles } from '../test/plugin-fixture.ts';
import { hookReceipt, nuvikHookAdapter } from './hook-conversion.ts';
import {
  restoreVudivadazAgentLifecycleFields,
  scrubVudivadazAgentFrontmatter,
} from './nuvik-agents.ts';
import {
  assertInstalledExtension,
  materializeDirectNuvikExtension,
  sanitizeDovriSource,
} from './nuvik-extension.ts';
import { followCatalogForArtifacts } from './opencode-catalog-subscriber.ts';
import { compileOpenCodePluginCommand } from './opencode-commands.ts';
import {
  expandPluginRootInCommand,
  normalizePluginRoot,
  nuvikProjectPlaceholder,
} from './placeholders.ts';
import { hasPrivateNetworkUrl } from './private-network.ts';

const hook: RuntimeHook = {
  pluginId: 'kit',
  hookId: 'h',
  event: 'PreToolUse',
  handlerType: 'command',
  matcher: 'Bash',
  handler: { type: 'command', command: '$CLAUDE_PLUGIN_ROOT/check $DOVRI_PROJECT_DIR' },
};

const readJson = (...file: string[]): unknown =>
  JSON.parse(readFileSync(path.join(...file), 'utf8'));

test('a plugin becomes an extension with its hooks and without its servers', async () => {
  const directory = temporaryDirectory();
  const pluginRoot = writeFiles(path.join(directory, 'kit'), {
    ...kitFiles,
    'plugin.json': {},
    'agents/critic.md':
      '---\ndescription: Finds faults\nmaxTurns: 5\n---\nSee ${DOVRI_PLUGIN_ROOT}/x',
    'agents/review/critic.md': '---\ndescription: Finds more\nmaxTurns: 7\n---\nLook twice',
    'agents/review/editor.md': '---\ndescription: Mends faults\n---\nMend',
  });
  const targetRoot = path.join(directory, 'extension');
  const input = {
    extensionName: 'kit-1',
    allowedHooks: [hook],
    hookCompatibilityAdapter: nuvikHookAdapter,
  };
  await materializeDirectNuvikExtension({ ...input, pluginRoot, targetRoot });
  const hooks = {
    PreToolUse: [
      {
        matcher: 'Bash',
        hooks: [{ type: 'command', command: '${CLAUDE_PLUGIN_ROOT}/check ${NUVIK_PROJECT_DIR}' }],
      },
    ],
  };
  expect(readJson(targetRoot, 'nuvik-extension.json')).toEqual({
    name: 'kit-1',
    version: '0.0.0-dovriwork',
    hooks,
  });
  expect(readJson(targetRoot, 'hooks/hooks.json')).toEqual({ hooks });
  expect(readJson(targetRoot, '.claude-plugin/plugin.json')).toEqual({
    name: 'kit-1',
    hooks: 'hooks/hooks.json',
  });
  const agent = path.join(targetRoot, 'agents/critic.md');
  expect(readFileSync(agent, 'utf8')).toContain(`See ${targetRoot}/x`);
  expect(readFileSync(agent, 'utf8')).not.toContain('maxTurns');
  const describeAgent = (name: string, maxTurns?: number) => ({
    agentId: name,
    entryPath: path.join(pluginRoot, 'agents', `${name}.md`),
    maxTurns,
  });
  await restoreVudivadazAgentLifecycleFields({
    extensionRoot: targetRoot,
    agents: [
      describeAgent('review/critic', 7),
      describeAgent('critic', 5),
      describeAgent('review/editor'),
    ],
  });
  expect(readFileSync(agent, 'utf8')).toMatch(/background: false\nmaxTurns: 5/);
  const nested = path.join(targetRoot, 'agents/review/critic.md');
  expect(readFileSync(nested, 'utf8')).toMatch(/background: false\nmaxTurns: 7/);
  await expect(
    restoreVudivadazAgentLifecycleFields({
      extensionRoot: targetRoot,
      agents: [{ agentId: 'gone', entryPath: 'agents/gone.md' }],
    }),
  ).rejects.toThrow('Nuvik extension conversion omitted plugin agent: gone');

  await expect(assertInstalledExtension(targetRoot, 'other')).rejects.toThrow(
    'unexpected name: kit-1',
  );
  writeFiles(targetRoot, { 'mcp.json': {} });
  await expect(assertInstalledExtension(targetRoot, 'kit-1')).rejects.toThrow('configuration file');

  const bare = writeFiles(path.join(directory, 'bare'), {
    'hooks/hooks.json': {},
    'agents/a.md': 'A',
  });
  expect(await sanitizeDovriSource({ ...input, allowedHooks: [], stageRoot: bare })).toBe(false);
  expect(existsSync(path.join(bare, 'hooks/hooks.json'))).toBe(false);
  await scrubVudivadazAgentFrontmatter(bare);
  expect(readFileSync(path.join(bare, 'agents/a.md'), 'utf8')).toBe('A');
});

test('an engine takes the hooks that it can run', () => {
  const stateOf = (
    harness: 'dovri-cli' | 'vudivadaz' | 'opencode',
    changes: Partial<RuntimeHook>,
  ) => {
    const { state, reasonCode } = hookReceipt(harness, { ...hook, ...changes });
    return reasonCode ?? state;
  };
  const http = (url: string) => ({ handlerType: 'http', handler: { url } });
  expect(stateOf('dovri-cli', { event: 'Anything' })).toBe('native');
  expect(stateOf('vudivadaz', { event: 'Stop' })).toBe('adapted');
  expect(stateOf('opencode', { event: 'Stop' })).toBe('opencode-hook-event-unsupported');
  expect(stateOf('opencode', { unsupportedGroupFields: ['if'] })).toBe(
    'opencode-hook-group-field-unsupported',
  );
  expect(stateOf('vudivadaz', http('https://example.test'))).toBe('adapted');
  expect(stateOf('vudivadaz', http('http://10.0.0.1'))).toBe('vudivadaz-hook-private-network-url');
});

test('variables are replaced in all texts of a value', () => {
  expect(normalizePluginRoot({ a: ['$DOVRI_PLUGIN_ROOT/x', '${CLAUDE_PLUGIN_ROOT}'] })).toEqual({
    a: ['${CLAUDE_PLUGIN_ROOT}/x', '${CLAUDE_PLUGIN_ROOT}'],
  });
  const date = new Date();
  expect(nuvikProjectPlaceholder({ a: '${DOVRI_PROJECT_DIR}', date })).toEqual({
    a: '${NUVIK_PROJECT_DIR}',
    date,
  });
});

test("a hook's command finds its plugin in a folder with any name", () => {
  const location = writeFiles(path.join(temporaryDirectory(), `Ada's "kit" $HOME (1) 会议`), {
    'say.sh': 'echo "$1"',
  });
  const commands = [
    'sh ${CLAUDE_PLUGIN_ROOT}/say.sh "it\'s done"',
    'sh "$DOVRI_PLUGIN_ROOT/say.sh" "it\'s done"',
    'echo "$(sh "${CLAUDE_PLUGIN_ROOT}/say.sh" "it\'s") done"',
    `echo \\' >/dev/null; sh '\${CLAUDE_PLUGIN_ROOT}/say.sh' it\\'s" done"`,
  ];
  for (const command of commands) {
    const expanded = expandPluginRootInCommand(command, location);
    expect(execFileSync('sh', ['-c', expanded], { encoding: 'utf8' })).toBe("it's done\n");
  }
  const onWindows = String.raw`C:\Users\Ada Wu\kit`;
  for (const word of ['${CLAUDE_PLUGIN_ROOT}', '"${CLAUDE_PLUGIN_ROOT}"']) {
    const expanded = expandPluginRootInCommand(`printf %s ${word}`, onWindows);
    expect(execFileSync('sh', ['-c', expanded], { encoding: 'utf8' })).toBe(onWindows);
  }
});

test('addresses of private networks are recognised, in their IPv6 form too', () => {
  const hosts = {
    private:
      '10.1.2.3 172.20.0.1 192.168.1.1 100.64.0.1 [fd00::1] 224.0.0.1 [::] 169.254.0.1 [::ffff:10.0.0.1]',
    public: '127.0.0.1 localhost [::1] 203.0.113.5 172.32.0.1 fd.example.test [::ffff:127.0.0.1]',
  };
  const judge = (list: string) =>
    list.split(' ').map((host) => hasPrivateNetworkUrl(`http://${host}/`));
  expect(new Set(judge(hosts.private))).toEqual(new Set([true]));
  expect(new Set(judge(hosts.public))).toEqual(new Set([false]));
  expect(hasPrivateNetworkUrl('10.0.0.1')).toBe(false);
});

test.for([
  [{}, 'adapted'],
  [{ model: 'sonnet' }, 'opencode-command-model-unsupported'],
  [{ model: 'a/b', agent: 'good' }, 'adapted'],
  [{ agent: 'gone' }, 'opencode-command-agent-unresolved'],
  [{ agent: 'twice' }, 'opencode-command-agent-ambiguous'],
  [{ agent: 'bound' }, 'opencode-command-agent-unsupported'],
] as const)('a command with %j on OpenCode is %s', ([command, expected]) => {
  const agents = ['good', 'twice', 'twice', 'bound'].map((publicName) => ({
    pluginId: 'kit',
    publicName,
    definition: { description: '', prompt: '', ...(publicName === 'bound' && { model: 'opus' }) },
  }));
  const result = compileOpenCodePluginCommand({ command: { pluginId: 'kit', ...command }, agents });
  expect('reasonCode' in result ? result.reasonCode : result.state).toBe(expected);
});

test('whoever removes a plugin does not wait for its copies to go', async () => {
  const { subscribe, publish } = new PluginCatalogEvents();
  const cacheRoot = temporaryDirectory();
  const invalidatePruneState = vi.fn<(cacheRoot: string) => void>();
  const warn = vi.fn<typeof silentLogger.warn>();
  followCatalogForArtifacts({
    subscribe,
    resolveCacheRoot: () => cacheRoot,
    invalidatePruneState,
    onCatalogChange: () => Promise.reject(new TypeError('busy')),
    log: { ...silentLogger, warn },
  });
  await publish('plugin-enabled');
  expect(invalidatePruneState).not.toHaveBeenCalled();
  await publish('plugin-uninstalled');
  expect(invalidatePruneState).toHaveBeenCalledWith(cacheRoot);
  await vi.waitFor(() =>
    expect(warn).toHaveBeenCalledWith(
      'OpenCode plugin artifact catalog subscriber failed unexpectedly',
      { reason: 'plugin-uninstalled', errorName: 'TypeError' },
    ),
  );
});
