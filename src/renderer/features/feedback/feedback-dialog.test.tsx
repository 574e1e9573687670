import { screen, waitFor, within } from '@testing-library/react';
import { getDefaultStore } from 'jotai';
import { beforeEach, expect, it, vi } from 'vitest';
import { renderPage, renderScreen, signedInAccount } from '#renderer/test/render-page.tsx';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import type {
  FeedbackDeliveryItem,
  FeedbackPackage,
  FeedbackSubmissionResult,
} from '#shared/diagnostics/feedback.ts';
import type { FeedbackFailureNotice } from '#shared/diagnostics/feedback-timeline.ts';
import { closedDialog, feedbackDialogAtom, openFeedback } from './dialog-state.ts';
import FeedbackDialogHost from './feedback-dialog-host.tsx';

type Submit = (request: object) => FeedbackSubmissionResult;

const picture = 'data:image/png;base64,AAAA';
const delivery: FeedbackDeliveryItem = {
  requestId: 'r1',
  description: 'The list is empty',
  createdAt: '2024-03-01T08:00:00Z',
  updatedAt: '2024-03-01T08:00:00Z',
  state: 'needs-attention',
  canRetry: true,
};

beforeEach(() => {
  localStorage.clear();
  getDefaultStore().set(feedbackDialogAtom, closedDialog);
  vi.stubGlobal('desktopApi', { captureScreenshot: async () => picture });
});

function arrange(more: TestProcedures = {}): TestProcedures {
  return {
    'auth.feedbackDeliveryContext': () => ({ accountKey: 'ann', contextKey: 'key' }),
    'auth.feedbackDeliveries': () => [],
    'auth.feedbackStaysHere': () => false,
    'auth.feedbackDiagnosticFailures': () => [],
    'auth.feedbackDiagnosticBegin': () => 'd1',
    'auth.feedbackIdentityFields': () => ({ nuvikworkOrgId: 'org' }),
    'auth.feedbackPackageDiscard': () => undefined,
    'auth.feedbackPackageFiles': () => [{ name: 'logs/main.log', size: 7 }],
    'auth.feedbackPackageText': () => ({ text: 'Started', isCut: false }),
    ...more,
  };
}

it('sends the data that the user has read, and deletes it when the dialog closes', async () => {
  const create = vi.fn<() => FeedbackPackage>(() => ({
    packageId: 'p1',
    fileName: 'diagnostics.zip',
    size: 7,
    fileCount: 1,
    errors: [],
  }));
  const submit = vi.fn<Submit>(() => ({
    success: true,
    pending: true,
    requestId: 'r1',
    state: 'sending',
  }));
  const discard = vi.fn<(input: object) => void>();
  const { user } = await renderScreen(
    <FeedbackDialogHost source="workbench" />,
    arrange({
      'auth.feedbackPackageCreate': create,
      'auth.feedbackSubmit': submit,
      'auth.feedbackPackageDiscard': discard,
    }),
  );
  await openFeedback();
  await user.click(await screen.findByRole('button', { name: /^Report a problem/ }));
  await user.click(screen.getByRole('button', { name: 'Send' }));
  expect(screen.getByRole('alert').textContent).toBe('Describe it in a few words.');
  await user.type(screen.getByRole('textbox'), 'The list is empty');

  await user.click(screen.getByRole('button', { name: 'See what it contains' }));
  await user.click(await screen.findByRole('button', { name: /main\.log/ }));
  expect(await screen.findByText('Started')).toBeTruthy();
  await user.click(screen.getByRole('button', { name: 'Close' }));

  await user.click(screen.getByRole('button', { name: 'Send' }));
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
  expect(create).toHaveBeenCalledTimes(1);
  expect(submit.mock.lastCall?.[0]).toEqual({
    accountKey: 'ann',
    diagnosticId: 'd1',
    packageId: 'p1',
    description: 'The list is empty',
    screenshots: [picture],
    facts: { category: 'problem', nuvikworkOrgId: 'org' },
  });
  await waitFor(() => expect(discard.mock.lastCall?.[0]).toEqual({ packageId: 'p1' }));
});

it('sends nothing but the words when the user wants that', async () => {
  const submit = vi.fn<Submit>(() => ({
    success: false,
    pending: false,
    message: 'The disk is full',
  }));
  const { user } = await renderScreen(
    <FeedbackDialogHost source="workbench" />,
    arrange({ 'auth.feedbackSubmit': submit }),
  );
  await openFeedback({ prefillContent: 'It is slow' });
  await user.click(await screen.findByRole('button', { name: 'Remove picture 1' }));
  await user.click(screen.getByRole('switch', { name: 'Diagnostic data' }));
  await user.click(screen.getByRole('button', { name: 'Send' }));
  expect(await screen.findByText(/could not be saved/)).toBeTruthy();
  const sent = { description: 'It is slow', screenshots: [], packageId: undefined };
  expect(submit.mock.lastCall?.[0]).toMatchObject(sent);
});

it('says before that nobody else will receive it', async () => {
  await renderScreen(
    <FeedbackDialogHost source="workbench" />,
    arrange({ 'auth.feedbackStaysHere': () => true }),
  );
  await openFeedback({ prefillContent: 'It is slow' });
  await screen.findByText(/^This is only saved on this computer/);
  screen.getByRole('button', { name: 'Save' });
  expect(screen.queryByRole('button', { name: 'Send' })).toBeNull();
});

it('says that feedback waits for a connection, and does not call that a failure', async () => {
  let deliveries: FeedbackDeliveryItem[] = [];
  const claim = vi.fn<() => null>(() => null);
  const failure = { requestId: 'r1', phase: 'initiate' } as FeedbackFailureNotice;
  const { user } = await renderScreen(
    <FeedbackDialogHost source="workbench" />,
    arrange({
      'auth.feedbackDeliveries': () => deliveries,
      'auth.feedbackDiagnosticFailures': () => (deliveries.length > 0 ? [failure] : []),
      'auth.feedbackDiagnosticFailureClaim': claim,
      'auth.feedbackSubmit'() {
        deliveries = [{ ...delivery, state: 'waiting-network' }];
        return { success: true, pending: false, requestId: 'r1', state: 'waiting-network' };
      },
    }),
  );
  await openFeedback({ prefillContent: 'It is slow' });
  await user.click(await screen.findByRole('switch', { name: 'Diagnostic data' }));
  await user.click(screen.getByRole('button', { name: 'Send' }));
  await screen.findByText(/will be sent when there is a connection/);
  await openFeedback({ showHistory: true });
  await screen.findByText(/· Will be sent when there is a connection/);
  expect(claim).not.toHaveBeenCalled();
});

it('shows the data of a crash report until the user has decided', async () => {
  const discard = vi.fn<(input: object) => void>();
  const crash = { crashed: 'application', startedAt: '2024-03-01T08:00:00Z' } as const;
  const { user } = await renderScreen(
    <FeedbackDialogHost source="workbench" />,
    arrange({
      'auth.crashReportPackageCreate': () => ({
        packageId: 'p1',
        size: 7,
        fileCount: 1,
        errors: [],
      }),
      'auth.crashReportDismiss': () => undefined,
      'auth.feedbackPackageDiscard': discard,
    }),
  );
  getDefaultStore().set(feedbackDialogAtom, {
    isOpen: true,
    view: 'crash',
    crash: { ...crash, hasMemoryDump: true },
  });
  await user.click(await screen.findByRole('button', { name: 'See what it contains' }));
  await user.click(await screen.findByRole('button', { name: /main\.log/ }));
  expect(await screen.findByText('Started')).toBeTruthy();
  await user.click(screen.getByRole('button', { name: 'Close' }));
  expect(discard).not.toHaveBeenCalled();
  await user.click(screen.getByRole('button', { name: 'Don’t send' }));
  await waitFor(() => expect(discard).toHaveBeenCalledOnce());
});

it('says in the history why a feedback has failed, and sends it again', async () => {
  const retry = vi.fn<(input: object) => void>();
  const failure = { requestId: 'r1', phase: 'upload_images' } as FeedbackFailureNotice;
  const { user } = await renderScreen(
    <FeedbackDialogHost source="workbench" />,
    arrange({
      'auth.feedbackDeliveries': () => [delivery],
      'auth.feedbackDiagnosticFailures': () => [failure],
      'auth.feedbackNotificationsClaim': () => [],
      'auth.feedbackDiagnosticFailureClaim': () => null,
      'auth.feedbackRetry': retry,
    }),
  );
  await openFeedback({ showHistory: true });
  const row = await screen.findByRole('listitem');
  await within(row).findByText(/Could not be sent: the upload failed/);
  await user.click(within(row).getByRole('button', { name: 'Try again' }));
  expect(retry.mock.lastCall?.[0]).toEqual({ requestId: 'r1' });
});

it('closes when another account signs in', async () => {
  let account = signedInAccount;
  const { identity } = await renderPage(
    <FeedbackDialogHost source="workbench" />,
    arrange({ 'auth.status': () => account }),
  );
  await openFeedback();
  await screen.findByRole('dialog');
  await identity.refresh();
  expect(screen.getByRole('dialog')).toBeTruthy();
  const { localIdentity } = account;
  const scope = { ...localIdentity.scope!, identityKey: 'bob' };
  account = { ...account, localIdentity: { ...localIdentity, scope } };
  await identity.refresh();
  await waitFor(() => expect(screen.queryByRole('dialog')).toBeNull());
});
