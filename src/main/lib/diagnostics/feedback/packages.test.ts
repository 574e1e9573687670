import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import path from 'node:path';
import { expect, it, onTestFinished } from 'vitest';
import { LocalIdentityError } from '#main/auth/identity/errors.ts';
import { feedbackSubmissionSchema } from '#shared/diagnostics/feedback.ts';
import { feedbackPath } from '#shared/diagnostics/feedback-wire.ts';
import { createTestConversation } from '#test/conversation.ts';
import { openTestDatabase } from '#test/database.ts';
import { followTestIdentity, runWithTestIdentity } from '#test/identity.ts';
import type { DiagnosticArchiveOptions } from '../archive/types.ts';
import { createIssueReporter } from './issue-reports.ts';
import { FeedbackPackages } from './packages.ts';
import { createPhoneFeedback } from './phone-feedback.ts';
import { createFeedbackComputer } from './test/feedback-computer.ts';

const picture = `data:image/png;base64,${Buffer.from('89504e470d0a1a0a', 'hex').toString('base64')}`;

async function openDialog(discard = async (zipPath: string) => rmSync(zipPath, { force: true })) {
  openTestDatabase();
  const computer = await createFeedbackComputer();
  const collected: DiagnosticArchiveOptions[] = [];
  const { scope, directory } = computer;
  const service = computer.start();
  const packages = new FeedbackPackages({
    getScope: () => scope,
    diagnostics: () => undefined,
    deliveries: () => service,
    async collect(options) {
      collected.push(options);
      const zipPath = path.join(mkdtempSync(path.join(directory, 'package-')), 'package.zip');
      writeFileSync(zipPath, 'collected');
      return { zipPath, totalFiles: 1, totalSize: 9, errors: [] };
    },
    discard,
    describeSource: (requestId, description, extra) => {
      const { chain, initiate } = computer.write();
      return { chain, initiate: { ...initiate, request_id: requestId, description, extra } };
    },
  });
  const submit = (fields: object) =>
    packages.submit(
      feedbackSubmissionSchema.parse({ accountKey: 'alex', description: 'Slow', ...fields }),
    );
  return { collected, computer, packages, service, submit, scope };
}

it('sends the package that the user has read, and deletes it here', async () => {
  const { computer, packages, submit } = await openDialog();
  const { packageId, size } = await packages.create({});
  const file = packages.getFile(packageId);
  expect(size).toBe(9);
  const facts = { category: 'problem', remainingCredits: 3 };
  const result = await submit({ packageId, screenshots: [picture], facts });
  expect(result).toMatchObject({ success: true, pending: false, state: 'completed' });
  expect(existsSync(file)).toBe(false);
  const [record] = await computer.store.load();
  expect(record?.initiate).toMatchObject({
    file_size: 9,
    description: 'Slow',
    extra: JSON.stringify(facts),
  });
  expect(await submit({})).toMatchObject({ success: true });
});

it('has saved the feedback even if the package cannot be deleted', async () => {
  const { packages, submit } = await openDialog(async () => {
    throw new Error('EBUSY');
  });
  const { packageId } = await packages.create({});
  expect(await submit({ packageId })).toMatchObject({ success: true, state: 'completed' });
});

it('sends a report of another program once, with its picture and no logs', async () => {
  const { collected, computer, packages, service } = await openDialog();
  await runWithTestIdentity(async () => {
    const { chatId, subChatId: sessionId } = createTestConversation();
    const reporter = createIssueReporter({
      packages: () => packages,
      deliveries: () => service,
      getAccountKey: () => 'alex',
    });
    const image = path.join(computer.directory, 'window.png');
    writeFileSync(image, Buffer.from(picture.split(',')[1]!, 'base64'));
    const report = { requestId: 'r-1', description: 'Slow', sessionId, screenshots: [image] };
    const issue = await reporter.submit(report);
    expect(issue).toMatchObject({
      submission: { requestId: 'r-1', sessionId, chatId },
      delivery: { state: 'completed', url: expect.stringContaining('http') },
    });
    expect(await reporter.submit(report)).toEqual(issue);
    expect(await computer.store.load()).toHaveLength(1);
    expect(collected).toEqual([]);
    await expect(reporter.read('r-2')).rejects.toThrow('There is no such report');
  });
});

it('sends what the user writes on a phone once, with diagnostic data only if they want it', async () => {
  const { collected, computer, packages, service } = await openDialog();
  await runWithTestIdentity(async () => {
    const { chatId, subChatId } = createTestConversation();
    const submit = createPhoneFeedback({
      packages: () => packages,
      deliveries: () => service,
      getAccountKey: () => 'alex',
    });
    const give = async (requestId: string, includesLog: boolean): Promise<string[]> => {
      const states: string[] = [];
      const request = { requestId, description: 'Slow', includesLog };
      await submit(chatId, request, ({ state }) => states.push(state));
      return states;
    };
    expect(await give('p-1', false)).toEqual(['preparing', 'completed']);
    expect(await give('p-1', false)).toEqual(['completed']);
    expect(collected).toEqual([]);
    await give('p-2', true);
    expect(collected).toMatchObject([{ localConversation: { chatId, subChatId } }]);
    expect(await computer.store.load()).toHaveLength(2);

    // The phone did not learn that its request had arrived.
    const repeated = await Promise.all([give('p-3', true), give('p-3', true)]);
    expect(repeated.map((states) => states.includes('failed'))).toEqual([false, false]);
    expect(await computer.store.load()).toHaveLength(3);
    const refusal = { path: `${feedbackPath}/p-4`, status: 422 };
    computer.backend.faultInjector.arrange([refusal]);
    expect(await give('p-4', false)).toEqual(['preparing', 'failed']);
  });
});

it('takes from a task only the conversation that belongs to it', async () => {
  const { collected, packages } = await openDialog();
  await runWithTestIdentity(async () => {
    const { chatId, subChatId } = createTestConversation();
    const foreign = createTestConversation({ owner: 'bea' });
    await packages.create({ conversation: { chatId, subChatId } });
    await packages.create({ conversation: { chatId, subChatId: foreign.subChatId } });
    await expect(packages.create({ conversation: foreign })).rejects.toThrow(
      'IDENTITY_OWNER_MISMATCH',
    );
    const asked = collected.map(({ localConversation }) => localConversation);
    expect(asked).toEqual([{ chatId, subChatId }, undefined]);
  });
});

it('collects a package without the conversation while the user has to sign in again', async () => {
  const { collected, packages } = await openDialog();
  const conversation = createTestConversation();
  const restore = followTestIdentity(() => {
    throw new LocalIdentityError('IDENTITY_UNVERIFIED');
  });
  onTestFinished(restore);
  expect(await packages.create({ conversation })).toMatchObject({ fileCount: 1 });
  expect(collected).toEqual([{ description: '' }]);
});

it('refuses the package of another account and files that are no pictures', async () => {
  const { packages, submit, scope, computer } = await openDialog();
  const { packageId } = await packages.create({});
  const html = `data:image/png;base64,${Buffer.from('<script>').toString('base64')}`;
  expect(await submit({ packageId, screenshots: [html], diagnosticId: 'timeline' })).toMatchObject({
    success: false,
    code: 'FEEDBACK_ATTACHMENT_INVALID',
    diagnosticId: 'timeline',
  });
  scope.accountScope = 'bea';
  const changed = { success: false, code: 'FEEDBACK_SCOPE_CHANGED' };
  expect(await submit({ packageId })).toMatchObject(changed);
  expect(await submit({ packageId, accountKey: 'bea' })).toMatchObject(changed);
  expect(await computer.store.load()).toEqual([]);
  expect(computer.listTasks()).toEqual([]);
});
