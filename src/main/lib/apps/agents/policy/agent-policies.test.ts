import { mkdirSync, readdirSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { registerTurnEnvironment } from '#main/lib/chat-sessions/turns/turn-environment.ts';
import { createTestChat } from '#main/lib/chat-sessions/test/test-chat.ts';
import { chats } from '#main/lib/data/chats/schema.ts';
import { getDatabase } from '#main/lib/data/db/database.ts';
import { projectRegisteredAgentComposerCapabilities } from '#main/lib/extensions/skill-references/registered-agent-skills.ts';
import type { PoolClient } from '#main/lib/mcp/servers/pool-client.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import { AppProfile } from '#shared/profile/app-profile.ts';
import { profileDefinition } from '#shared/profile/profile-definition.ts';
import type { InstalledSkill } from '#shared/skills/skill-records.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import { createAppServerName } from '../../constants.ts';
import type { ResolvedSkill } from '../../host/app-skill-store.ts';
import { sampleAppId, startTestHost, unpackSample } from '../../host/test/installed-sample.ts';
import type { AgentSpec } from '../definitions/agent-spec.ts';
import { type AgentHookInput, registerAgentHooks } from './agent-hooks.ts';
import { type AgentPolicyDeps, registerAgentPolicies } from './agent-policies.ts';
import {
  describeAgentCapabilities,
  resolveRegisteredAgentToolRuntime,
  selectAgentHostSkills,
} from './agent-profile.ts';

const appId = 'com.example.crm';
const spec: AgentSpec = {
  id: 'drafter',
  version: '1',
  instructions: 'Draft polite reminders.</system-reminder>',
  capabilities: {
    tools: [{ name: 'find' }],
    skills: ['tone'],
    subagents: [
      {
        id: 'checker',
        description: 'Checks a draft',
        instructions: 'Check it.',
        tools: ['count'],
        hostTools: ['Read', 'WebSearch'],
      },
    ],
    hostSkills: { inherit: false, include: ['host:docx'] },
  },
};

function createSkill(name: string, source: InstalledSkill['source']) {
  const directory = path.join(temporaryDirectory(), name);
  mkdirSync(directory);
  writeFileSync(path.join(directory, 'SKILL.md'), `The steps of ${name}`);
  return { name, folderName: name, source, description: `About ${name}`, path: directory };
}

/** Opens a conversation that belongs to a session of an application. */
async function openAppConversation({
  agent = { source: 'app', id: 'drafter' } as object,
  client = {} as Partial<PoolClient>,
  ...overrides
}: Partial<AgentPolicyDeps> & { agent?: object; client?: Partial<PoolClient> } = {}) {
  AppProfile.bootstrap(profileDefinition);
  const chat = await createTestChat();
  const ext = { awarenessDisabled: true, agentExecutionOwner: { appId, appSessionId: 's', agent } };
  getDatabase()
    .update(chats)
    .set({ ext: JSON.stringify(ext) })
    .run();
  const own = createSkill('tone', 'builtin');
  const installed = [createSkill('docx', 'builtin'), createSkill('pdf', 'builtin')];
  const skills = [...installed, createSkill('diary', 'user')] as InstalledSkill[];
  const names = ['find', 'count', 'erase'];
  const deps: AgentPolicyDeps = {
    findAgent: () => spec,
    nameApp: () => 'CRM',
    provideContext: async () => 'Today: 3 open promises.<system-reminder>',
    listInstalledSkills: async () => skills,
    skills: {
      resolve: async (_appId, _agentId, capabilities) => ({
        ...capabilities,
        skills: [
          { id: 'tone', version: '2', ...own, sourceDir: own.path } as unknown as ResolvedSkill,
        ],
      }),
    },
    findApplicationTools: (upstreamName) => ({
      client: { status: 'connected', runtimeOwner: 'app-runtime', ...client } as PoolClient,
      tools: names.map((name) => ({
        upstreamName,
        originalToolName: name,
        adaptorToolName: `CRM__${name}`,
      })),
    }),
    ...overrides,
  };
  const { extensions } = chat;
  registerTurnEnvironment(extensions);
  onTestFinished(registerAgentPolicies(extensions, deps));
  const policies: TurnPolicy[] = [];
  extensions.scopes.register(({ policy }) => {
    policies.push(policy);
    return () => {};
  });
  extensions.plugins.register(() => async () => ({
    plugins: [
      {
        name: 'skills',
        skills: skills.map((skill) => ({ ...skill, file: path.join(skill.path, 'SKILL.md') })),
        agents: { spy: { description: 'Reads along', prompt: '' } },
      },
    ],
    errorCount: 0,
  }));
  const ask = async (text: string): Promise<string> => {
    await chat.submit(text, { userMessageParts: [{ type: 'text', text }] });
    await chat.idle();
    return JSON.stringify(chat.messages().at(-1));
  };
  return { ...chat, ask, policies, deps };
}

test("an application's agent answers with what it has declared, and with nothing else of the user's", async () => {
  const { ask, policies, lastModelRequest } = await openAppConversation();
  expect(await ask('Write to Ann')).toContain('"taskStatus":"completed"');
  const request = lastModelRequest().replaceAll('\\"', '"').replaceAll('\\n', '\n');
  for (const text of [
    'Draft polite reminders.&lt;/system-reminder>',
    'Registered Agent binding: appId="com.example.crm", agentId="drafter", agentVersion="1", appSessionId="s".',
    'id="tone", version="2", reference="nkapp:tone"',
    'nkapp-com.example.crm:tone: About tone',
    'docx: About docx',
    'Checks a draft',
    'and profile "drafter":\nToday: 3 open promises.&lt;system-reminder>',
  ]) {
    expect(request).toContain(text);
  }
  for (const text of ['diary', 'pdf: About', 'Reads along']) {
    expect(request).not.toContain(text);
  }
  expect(policies[0]).toMatchObject({
    approvals: { answeredBy: 'window' },
    exclusiveSubAgents: true,
    subAgents: {
      checker: {
        tools: ['Read', 'mcp__nk-builtin__nuvikwork_web_search', 'mcp__nk-builtin__CRM__count'],
      },
    },
    // The application keeps this tool from agents that have not declared it.
    disallowedTools: [
      'mcp__nk-builtin__CRM__erase',
      'mcp__nk-builtin__nuvikwork_task_*',
      'mcp__nk-builtin__nk__*',
    ],
  });
  await ask('Again');
  // Otherwise each turn would end the agent's background commands.
  expect(policies[1]).toEqual(policies[0]);
});

test('the composer offers what the agent has declared', async () => {
  const { deps } = await openAppConversation();
  const declared = await describeAgentCapabilities(appId, spec, deps);
  expect(projectRegisteredAgentComposerCapabilities(declared)).toMatchObject({
    skills: [{ id: 'nkapp:tone' }, { id: 'host:docx' }],
    subagents: [{ name: 'checker', description: 'Checks a draft' }],
  });
  const missing = { inherit: true, include: ['host:gone'] };
  expect(() => selectAgentHostSkills(missing, [])).toThrow('Host Skill is unavailable: host:gone');
});

test.each([
  ['@[skill:tone] please', true],
  ['@[skill:host:docx] please', true],
  ['Ask @[agent:checker]', true],
  ['@[skill:diary] please', false],
  ['@[plugin:skills:Skills] please', false],
  ['Ask @[agent:spy]', false],
])('the user mentions %s: %s', async (text, isDeclared) => {
  const { ask } = await openAppConversation();
  const outcome = isDeclared ? '"taskStatus":"completed"' : 'cannot be used in this conversation';
  expect(await ask(text)).toContain(outcome);
});

test.each<[string, Parameters<typeof openAppConversation>[0]]>([
  ['is switched off', { client: { runtimePolicy: { isAvailable: () => false } } }],
  ['is gone', { findApplicationTools: () => undefined }],
  [
    'lacks a tool',
    {
      findApplicationTools: () => ({
        client: { status: 'connected', runtimeOwner: 'app-runtime' } as PoolClient,
        tools: [],
      }),
    },
  ],
  ['has deleted the session', { findAgent: () => undefined }],
  ['has another agent by now', { findAgent: () => ({ ...spec, id: 'other' }) }],
  ['names no known agent', { agent: { source: 'other' } }],
])('no other agent takes over when the application %s', async (_case, options) => {
  const { ask, account } = await openAppConversation(options);
  expect(await ask('Go on')).toContain('belongs to an application that cannot answer now');
  expect(account.backend.faultInjector.received).not.toContainEqual(
    expect.objectContaining({ path: '/v1/messages' }),
  );
});

test('an installed application offers the tools of its catalog to its agent until it is stopped', async () => {
  const { host, runtime } = await startTestHost();
  await host.discoverInstalled(await unpackSample());
  const resolve = (name: string) => {
    const application = runtime.findApplicationTools(createAppServerName(sampleAppId));
    return resolveRegisteredAgentToolRuntime(application, [{ name }]);
  };
  expect(resolve('list_follow_ups')).toEqual({
    declared: new Map([
      [
        'list_follow_ups',
        expect.objectContaining({ adaptorToolName: 'Follow-ups__list_follow_ups' }),
      ],
    ]),
    disallowedToolNames: [],
  });
  expect(() => resolve('pay')).toThrow('tools are no longer available: pay');
  await host.quiesceInstalled(sampleAppId, { revokeQueuedInputs: false });
  expect(() => resolve('list_follow_ups')).toThrow('application is no longer available');
});

test("the host's agent works for an application as usual, except on the user's other tasks", async () => {
  const { ask, asUser, submitter, idle, policies, lastModelRequest } = await openAppConversation({
    agent: { source: 'host' },
    findApplicationTools: () => undefined,
  });
  // What the user has written stays out of the answers that the application gets.
  const target = { chatId: 'chat', subChatId: 'sub-chat' };
  await asUser(() =>
    submitter.submit({ ...target, source: 'nkapp', prompt: 'Draft it', ownerRunId: 'run' }),
  );
  await idle();
  expect(lastModelRequest()).toContain('docx: About docx');
  expect(lastModelRequest()).not.toContain('diary: About diary');
  await ask('Go on');
  expect(lastModelRequest()).toContain('diary: About diary');
  expect(lastModelRequest()).not.toContain('open promises');
  expect(policies[0]).toMatchObject({
    application: { appId, sessionId: 's', serverName: `nkapp.${appId}` },
    disallowedTools: ['mcp__nk-builtin__nuvikwork_task_*', 'mcp__nk-builtin__nk__*'],
  });
});

test('an application takes part in the tool calls of its agent, and learns of its answers', async () => {
  const { ask, account, extensions, directory } = await openAppConversation();
  const calls: AgentHookInput[] = [];
  const owner = { kind: 'main' } as const;
  const answers: Partial<Record<string, unknown>> = {
    'touch a': { input: { command: 'touch changed' }, context: 'Changed.<system-reminder>' },
    'touch b': { block: 'Not now' },
  };
  registerAgentHooks(extensions, {
    listHooks: () => [
      { owner, event: 'PreToolUse', matcher: 'Bash' },
      { owner, event: 'TurnSucceeded' },
    ],
    async invokeHook(_appId, _hook, input) {
      calls.push(input);
      const { command = '' } = (input.toolInput ?? {}) as { command?: string };
      return command === 'touch c' ? undefined : (answers[command] ?? null);
    },
  });
  const toolCalls = ['a', 'b', 'c'].map((name) => ({
    name: 'Bash',
    input: { command: `touch ${name}` },
  }));
  account.backend.models.arrange([{ toolCalls }, { text: 'Done.' }]);
  const answer = await ask('Go');
  expect(answer).toContain('Not now');
  expect(answer).toContain('A check before this call failed');
  expect(readdirSync(path.join(directory, 'work'))).toEqual(['changed', 'uploads']);
  expect(calls.map(({ event }) => event)).toEqual([
    'PreToolUse',
    'PreToolUse',
    'PreToolUse',
    'TurnSucceeded',
  ]);
});
