import { expect, it } from 'vitest';
import { createTestEngines } from '#main/lib/agent-engines/test/engines.ts';
import { temporaryDirectory } from '#test/temporary.ts';
import type { MemoryModels } from '../../background-model.ts';
import { cloudReflectionChecks } from '../../reflection/cloud-reflection-trigger.ts';
import { useMemoryHome } from '../../test/memory-home.ts';
import { createEntrySelection } from '../migration/select-entries.ts';
import { openTestService } from '../test/cloud-device.ts';
import { runCloudReflection } from './cloud-reflection.ts';
import { createEditorStep } from './editor-writes.ts';

useMemoryHome();

const facts = ['The budget is 40000', 'The budget of 40000 is for Chengdu', 'Deadline on Friday'];

async function setUp() {
  const { account, asUser, utilityModels } = await createTestEngines();
  const { backend } = account;
  const { accessToken, identity } = backend.signIn();
  const owner = { accessToken, accountId: identity.userId, orgId: null, fetch: backend.fetch };
  const cloud = await openTestService(owner, temporaryDirectory());
  for (const fact of facts) await cloud.add(fact);
  const models: MemoryModels = {
    query: (query) => utilityModels.query(query),
    async resolveRouteLease(query) {
      const { route } = await utilityModels.resolveRouteLease(query);
      return { route: { ...route, modelId: 'real-model' } };
    },
  };
  const answer = (name: string, ...calls: Record<string, unknown>[]) =>
    backend.models.arrange([
      ...calls.map((input) => ({ toolCalls: [{ name, input }] })),
      { text: '<REFLECTION_REPORT>\nsummary: Merged the budget\n</REFLECTION_REPORT>' },
    ]);
  const reflect = () =>
    asUser(() =>
      runCloudReflection({ models, listSkills: async () => [] }, cloud.service, {
        reviewId: crypto.randomUUID(),
        target: 'memory',
      }),
    );
  return { ...cloud, asUser, models, answer, reflect };
}

it('tidies the cloud memory in one step, unless that would lose facts', async () => {
  const { answer, reflect, list, service, asUser } = await setUp();
  const removal = (text: string) => ({ action: 'remove', target: 'memory', old_text: text });
  answer('memory', removal('Chengdu'), removal('Friday'));
  expect(await reflect()).toMatchObject({ status: 'rejected' });
  expect(await list()).toEqual(facts);

  answer('memory', removal('budget'), removal(facts[0]!));
  expect(await reflect()).toMatchObject({ status: 'completed', preview: 'Merged the budget' });
  expect(await list()).toEqual(facts.slice(1));
  expect(asUser(() => cloudReflectionChecks.checked())).toMatchObject({ coreETag: service.etag });
});

it('leaves strict rules as they are', async () => {
  const { answer, client, reflect, list } = await setUp();
  const rule = 'Never send a mail before I have approved it';
  const draft = { scope: 'memory', memory: rule, metadata: { importance: 'critical' } } as const;
  await client.write(createEditorStep(undefined, draft));
  const change = { target: 'memory', old_text: 'Never send' };
  answer(
    'memory',
    { ...change, action: 'replace', content: 'Send a mail before I have approved it' },
    { ...change, action: 'remove' },
  );
  expect(await reflect()).toMatchObject({ status: 'no_change' });
  expect(await list()).toEqual([...facts, rule]);
});

it('leaves out local entries that the cloud has in other words', async () => {
  const { answer, asUser, models, client } = await setUp();
  const entries = ['- the budget is 40000.', 'Friday is the deadline', 'Likes tea'].map(
    (memory) => ({
      scope: 'memory' as const,
      memory,
      metadata: { importance: 'normal', source_key: memory },
    }),
  );
  const core = await client.list({ scope: 'memory' }, true);
  answer('skip_local_entries', { ids: ['local-1'] });
  expect(await asUser(() => createEntrySelection(models)(entries, core))).toEqual(['Likes tea']);
});
