import { expect, test, vi } from 'vitest';
import { InputQueueEditor } from '../responses/input-queue-editor.ts';
import {
  appId,
  contextOf,
  openDatabase,
  startResponses,
} from '../responses/test/test-responses.ts';
import { AgentInputQueues } from './input-queues.ts';

const context = contextOf('notes');

test('a window shows and changes what waits for an agent, and lets go of it when it closes', async () => {
  const corrected = new Set<string>();
  const isCorrected = (id: string): boolean => corrected.has(id);
  const { service, owner, database } = startResponses(undefined, undefined, isCorrected);
  const queues = new AgentInputQueues({
    editor: new InputQueueEditor(service),
    findSession: (subChatId) =>
      subChatId === 'sub-notes' ? { appId, appSessionId: 'notes' } : undefined,
    assertUsable() {},
  });
  expect(await queues.watch('user-task').next()).toEqual({ done: true, value: undefined });

  await service.create(context, { clientRequestId: 'busy', input: 'Work' });
  await vi.waitFor(() => expect(owner.started).toHaveLength(1));
  const input = [
    {
      type: 'message',
      role: 'user',
      content: [
        { type: 'input_text', text: 'A' },
        { type: 'input_file', source: { type: 'url', url: 'https://example.com/a.pdf' } },
      ],
    },
  ];
  const first = service.input(context, { clientRequestId: 'a', mode: 'followup', input });
  const { inputId } = first;
  await service.inputs.settle(inputId);

  const window = new AbortController();
  const shown = queues.watch('sub-notes', window.signal);
  const { bindingId, items } = (await shown.next()).value!;
  expect(items).toMatchObject([{ inputId, text: 'A', deliveryState: 'queued' }]);
  await queues.change(bindingId, { action: 'beginEdit', inputId });
  const edit = { action: 'update', inputId, expectedRevision: 1, text: 'Corrected' } as const;
  await queues.change(bindingId, edit);
  await vi.waitFor(async () =>
    expect((await shown.next()).value?.items).toMatchObject([{ text: 'Corrected', revision: 2 }]),
  );
  expect(JSON.stringify(service.inputs.get({ appId, appSessionId: 'notes' }, inputId))).toContain(
    'a.pdf',
  );

  // A begun correction holds the input back until the user returns to it.
  await queues.change(bindingId, { action: 'beginEdit', inputId });
  corrected.add(inputId);
  window.abort();
  await shown.return();
  await expect(queues.change(bindingId, { action: 'pause' })).rejects.toThrow('not shown');
  const copy = openDatabase(database.serialize());
  const restarted = startResponses(copy, undefined, isCorrected);
  const session = { appId, appSessionId: 'notes' };
  const checks = { assertActive() {}, assertAcceptsInput() {} };
  const restored = new InputQueueEditor(restarted.service).bind({ session, ...checks });
  expect(restored.read()).not.toHaveProperty('activeResponseId');
  restored.beginEdit('new view', { inputId });
  restored.cancelEdit('new view', { inputId });
  await vi.waitFor(() => expect(restarted.owner.started).toHaveLength(1));
  const closed = new AbortController();
  const again = queues.watch('sub-notes', closed.signal);
  const next = (await again.next()).value!;
  await queues.change(next.bindingId, { action: 'beginEdit', inputId });

  // An open editor without one must not hold it for ever.
  corrected.clear();
  owner.latest.answer('Done');
  closed.abort();
  await again.return();
  await vi.waitFor(() => expect(owner.started).toHaveLength(2));
});
