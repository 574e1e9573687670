import { expect, test } from 'vitest';
import type { CapabilityDescriptor } from '#main/lib/capabilities/capability.ts';
import { createTestCapabilities } from '#main/lib/capabilities/test/capabilities.ts';
import { silentLogger as log } from '#shared/logger.ts';
import { createTestConversation } from '#test/conversation.ts';
import { ScheduledTaskCapabilities } from './scheduled-task-capabilities.ts';
import { minute, TestScheduler } from './test/test-scheduler.ts';

test("an agent switches and deletes only its own mode's scheduled tasks", async () => {
  const scheduled = new TestScheduler('2026-03-01T08:00:00Z');
  const id = await scheduled.create({ kind: 'every', everyMs: 60 * minute });
  const open = (sessionNamespace: string) => {
    const { chatId: sourceChatId, subChatId } = createTestConversation({ sessionNamespace });
    const { call } = createTestCapabilities(
      (context) =>
        new ScheduledTaskCapabilities({
          service: () => scheduled.service,
          scheduler: () => scheduled.scheduler,
          log,
        }).register(context),
      { sourceChatId, subChatId },
    );
    return (action: string) => scheduled.asUser(() => call(`nuvikwork.cron.${id}`, action));
  };
  const act = open('standard');
  const actElsewhere = open('other');
  for (const action of ['disable', 'remove']) {
    expect(await actElsewhere(action)).toMatchObject({ error: `Task not found: ${id}` });
  }
  expect(await act('disable')).toMatchObject({ message: 'Task "Report" disabled' });
  expect(scheduled.asUser((service) => service.getTask(id))).toMatchObject({ enabled: false });
  for (let time = 0; time < 2; time++) {
    expect(await act('remove')).toMatchObject({ message: 'Task "Report" deleted' });
  }
  expect(await act('enable')).toMatchObject({ error: `Task not found: ${id}` });
});

test('before an agent switches a task on, the user sees what it does, when, and what it may do unasked', async () => {
  const scheduled = new TestScheduler('2026-03-01T08:00:00Z');
  const id = await scheduled.create({ kind: 'every', everyMs: 60 * minute });
  const { message } = scheduled.asUser((service) => service.getTask(id)).payload;
  const found: CapabilityDescriptor[] = [];
  new ScheduledTaskCapabilities({
    service: () => scheduled.service,
    scheduler: () => scheduled.scheduler,
    log,
  }).register({ register: (descriptor) => void found.push(descriptor) });
  const request = { action: 'enable', pathParams: { taskId: id } };
  expect(await scheduled.asUser(() => found[1]?.describeChange?.(request))).toMatchObject({
    title: 'Resume the scheduled task “Report”?',
    subject: message,
    details: [
      { name: 'When', value: expect.stringContaining('hour') },
      { name: 'Folder' },
      { name: expect.any(String) },
    ],
  });
});
