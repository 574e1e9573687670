import { describe, expect, it } from 'vitest';
import type {
  SelectivePage,
  SelectivePreviewView,
  SelectiveReply,
  SelectiveRequest,
  SelectiveStatus,
} from '#shared/data-import/selective-requests.ts';
import { SelectiveMigrationController } from './selective-migration-controller.ts';

const idle: SelectiveStatus = {
  available: true,
  deferred: false,
  running: false,
  sequence: 1,
  state: 'pending',
  error: null,
  ready: false,
};
const running: SelectiveStatus = {
  ...idle,
  running: true,
  sequence: 3,
  state: 'preparing',
  jobId: '7',
  canCancel: true,
};
const counts = { chats: 3, tasks: 1, extensions: 0 };

function createView(targetRefs: string[], defaultTargetRef: string | null): SelectivePreviewView {
  return {
    previewId: 'preview',
    targets: targetRefs.map((targetRef) => ({
      targetRef,
      kind: 'personal',
      organizationName: null,
      isCurrent: true,
    })),
    defaultTargetRef,
    counts,
    groups: [],
    extensionLabel: null,
    distribution: [],
    projects: [],
  };
}

const alone = createView(['a'], 'a');
const several = createView(['a', 'b'], null);
const chosen = { ...several, defaultTargetRef: 'b' };

/** Answers the list, and then what each account gets. */
const pages = (view: SelectivePreviewView): SelectiveReply[] =>
  ['x', 'x', 'y'].map((id) => {
    const items = [{ category: 'chats', id }] as SelectivePage['items'];
    return { kind: 'assignment-page', page: { items, offset: 0, total: 1, view } };
  });

type Answer = SelectiveReply | Error | Promise<SelectiveReply>;

/** Answers the requests in their order, and the rest with a status. */
function openFlow(...answers: Answer[]) {
  const sent: SelectiveRequest[] = [];
  let announce = (_status: SelectiveStatus): void => {};
  const controller = new SelectiveMigrationController({
    async request(request) {
      sent.push(request);
      const answer =
        request.kind === 'cancel' || request.kind === 'status' ? undefined : answers.shift();
      if (answer instanceof Error) throw answer;
      return answer ?? { kind: 'status', status: idle };
    },
    onStatusChanged(listener) {
      announce = listener;
      return () => {};
    },
    recordAction() {},
  });
  controller.follow();
  return {
    controller,
    announce: (status: SelectiveStatus) => announce(status),
    kinds: () => sent.map(({ kind }) => kind).filter((kind) => kind !== 'status'),
    last: () => sent.at(-1),
  };
}

const preview = (view: SelectivePreviewView): SelectiveReply => ({ kind: 'preview', view });
const review = (view: SelectivePreviewView): SelectiveReply => ({
  kind: 'review',
  confirmation: { view, memoryCopies: 1, distribution: [] },
});

describe('a user with one account', () => {
  it('starts the migration with one click', async () => {
    const started: SelectiveReply = { kind: 'status', status: running };
    const { controller, kinds, announce } = openFlow(preview(alone), review(alone), started);
    await controller.open();
    expect(kinds()).toEqual(['open', 'review', 'confirm']);
    expect(controller.getState()).toMatchObject({ step: 'running', busy: false, error: null });
    await controller.open();
    expect(kinds()).toHaveLength(3);
    announce({ ...running, running: false, sequence: 2 });
    expect(controller.getState().step).toBe('running');
    announce({ ...idle, sequence: 4, state: 'failed', error: 'DISK_FULL', jobId: '7' });
    expect([controller.getState().step, controller.failure]).toEqual(['closed', 'DISK_FULL']);
    controller.cancel();
    expect(controller.failure).toBeNull();
  });

  it.each<[string, Answer, string]>([
    ['another account has appeared', review(several), 'SELECTIVE_TARGETS_CHANGED'],
    ['the main process fails', new Error('Closed'), 'SELECTIVE_HOST_UNAVAILABLE'],
    ['the answer is of another kind', preview(alone), 'SELECTIVE_HOST_UNAVAILABLE'],
  ])('stops if %s', async (_case, answer, error) => {
    const { controller, kinds } = openFlow(preview(alone), answer);
    await controller.open();
    expect(kinds()).toEqual(['open', 'review']);
    expect(controller.getState()).toMatchObject({ error, busy: false });
  });
});

describe('a user with several accounts', () => {
  it('chooses who gets what, and sees it before it happens', async () => {
    const flow = openFlow(
      preview(several),
      ...pages(several),
      { kind: 'error', code: 'SELECTIVE_TASKS_RUNNING', task: { chatId: 'c', name: null } },
      preview(chosen),
      ...pages(chosen),
      review(chosen),
    );
    const { controller, kinds } = flow;
    const state = controller.getState;
    await controller.open();
    expect(state().step).toBe('account');
    await controller.review();
    expect(state().error).toBe('SELECTIVE_ASSIGNMENT_INCOMPLETE');

    await controller.loadPage();
    expect(state()).toMatchObject({ step: 'assign', error: null });
    expect(Object.keys(state().assignedPages)).toEqual(['a', 'b']);
    controller.select(['chats/x', 'chats/elsewhere']);
    await controller.assign('a');
    expect(state()).toMatchObject({ step: 'assign', blockingTask: { chatId: 'c' } });
    await controller.setDefault('b');
    expect(state()).toMatchObject({ step: 'assign', page: { total: 1 }, blockingTask: null });
    expect(state().selected.size).toBe(0);
    await controller.review();
    expect(state().step).toBe('review');
    expect(kinds().slice(-2)).toEqual(['page', 'review']);
  });

  it('can go on later with the same choices', async () => {
    const { controller, last } = openFlow(preview(several));
    await controller.open();
    controller.cancel();
    expect(last()).toEqual({ kind: 'cancel', previewId: 'preview', discardDraft: false });
    controller.cancel(null);
    expect(last()).toEqual({ kind: 'cancel', previewId: 'preview', discardDraft: true });
    expect(controller.getState()).toMatchObject({ step: 'closed', view: null });
  });

  it('ignores a preview that arrives too late', async () => {
    let answer = (_reply: SelectiveReply): void => {};
    const { controller, last } = openFlow(new Promise((resolve) => (answer = resolve)));
    const opening = controller.open();
    controller.invalidatePendingEntry();
    expect(controller.getState().busy).toBe(false);
    answer(preview(several));
    await opening;
    expect(controller.getState().step).toBe('closed');
    expect(last()).toEqual({ kind: 'cancel', previewId: 'preview', discardDraft: true });
  });
});

it('waits once for the clean-up of the last attempt', async () => {
  const { controller, kinds, last } = openFlow({ kind: 'retry_open' }, { kind: 'retry_open' });
  await controller.open();
  expect([kinds(), last()]).toEqual([['open', 'open'], { kind: 'open', afterCleanup: true }]);
  expect(controller.getState()).toMatchObject({
    step: 'closed',
    error: 'SELECTIVE_ATTEMPT_IN_PROGRESS',
  });
});

it('cancels a running attempt', async () => {
  const cancelled: SelectiveStatus = { ...idle, sequence: 5, state: 'cancelled' };
  const { controller, announce, kinds } = openFlow({ kind: 'status', status: cancelled });
  announce(running);
  await controller.cancelAttempt();
  expect(kinds()).toEqual(['cancel_attempt']);
  expect(controller.getState()).toMatchObject({ step: 'closed', status: cancelled, busy: false });
});
