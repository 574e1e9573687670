import { expect, it, vi } from 'vitest';
import type {
  AnswerFeedbackForm,
  AnswerFeedbackPatch,
  AnswerFeedbackView,
} from '#shared/diagnostics/answer-feedback.ts';
import type { FeedbackScene } from '#renderer/platform/workbench/feedback-targets.ts';
import {
  type Attitude,
  DesktopTurnFeedbackController,
  type FeedbackAdapter,
} from './turn-feedback-controller.ts';

const liked: AnswerFeedbackView = {
  attitude: 'like',
  reasonOptionIds: [],
  comment: '',
  revision: 3,
};
const commentForm: AnswerFeedbackForm = {
  formId: 'f',
  templateKey: 'turn_comment',
  options: [],
  commentMaxLength: 10,
};
const reasons = { ...commentForm, templateKey: 'reasons', options: [{ id: 'a', label: 'A' }] };

/** Keeps an opinion as the service does. */
function open({
  stored = { ...liked, attitude: 'none', revision: 0 },
  form = commentForm,
  scene = 'RESULT',
  write,
}: {
  stored?: AnswerFeedbackView;
  form?: AnswerFeedbackForm;
  scene?: 'RESULT' | 'INTERRUPTION';
  write?: FeedbackAdapter['write'];
} = {}) {
  let view = stored;
  const sent: AnswerFeedbackPatch[] = [];
  const actions: string[] = [];
  let requests = 0;
  const track = vi.fn<(event: object) => void>();
  const reportFailure = vi.fn<(error: unknown) => void>();
  const adapter: FeedbackAdapter = {
    read: async () => view,
    readForm: async () => form,
    async write(patch, action, signal) {
      sent.push(patch);
      actions.push(action);
      if (write) return write(patch, action, signal);
      const { expectedRevision, requestId: _id, ...change } = patch;
      const isSaved = expectedRevision === view.revision;
      if (isSaved) view = { ...view, ...change, revision: view.revision + 1 };
      return { isSaved, view };
    },
  };
  const controller = new DesktopTurnFeedbackController({
    scene,
    adapter,
    createRequestId: () => `r${++requests}`,
    track,
    reportFailure,
    isRefusal: (error) => String(error).includes('refused'),
  });
  const settled = () => vi.waitFor(() => expect(controller.getSnapshot().saving).toBe(false));
  return {
    controller,
    sent,
    actions,
    track,
    reportFailure,
    settled,
    changeElsewhere: (next: AnswerFeedbackView) => (view = next),
  };
}

it('removes an opinion that is chosen again, and says so', async () => {
  const { controller, sent, actions, track, settled } = open({ stored: liked });
  await controller.loadState();
  expect(controller.selectAttitude('like')).toBe(true);
  expect(controller.selectAttitude('dislike')).toBe(false);
  await settled();
  expect(sent).toEqual([{ attitude: 'none', expectedRevision: 3, requestId: 'r1' }]);
  expect(track.mock.calls).toEqual([
    [{ event_type: 'attitude_cancel_click', feedback_target: 'turn', previous_attitude: 'like' }],
  ]);
  expect(controller.getSnapshot().view).toMatchObject({ attitude: 'none', revision: 4 });
  expect(actions).toEqual(['attitude_cancel']);
});

it('keeps the opinion of a file that was changed elsewhere', async () => {
  const { controller, actions, track, settled, changeElsewhere } = open();
  await controller.loadState();
  changeElsewhere({ ...liked, revision: 7 });
  controller.selectAttitude('dislike', 'artifact');
  await settled();
  expect(actions).toEqual(['artifact_dislike']);
  expect(track).toHaveBeenCalledWith({
    event_type: 'artifact_attitude_click',
    attitude: 'dislike',
  });
  expect(controller.getSnapshot().view?.attitude).toBe('like');
});

it('repeats a click on an opinion that was changed elsewhere, but not a comment', async () => {
  const { controller, sent, settled, changeElsewhere } = open();
  await controller.loadState();
  changeElsewhere({ ...liked, revision: 7 });
  controller.selectAttitude('dislike');
  await vi.waitFor(() => expect(controller.getSnapshot().view?.revision).toBe(8));
  expect(sent.map(({ expectedRevision }) => expectedRevision)).toEqual([0, 7]);

  changeElsewhere({ ...liked, revision: 9 });
  controller.write({ comment: 'Wrong' }, true, { action: 'comment' });
  await settled();
  expect(controller.getSnapshot()).toMatchObject({
    view: { attitude: 'like' },
    conflictDraft: { comment: 'Wrong' },
  });
});

it('sends only the same change again while its outcome is unknown', async () => {
  let fails = true;
  const { controller, sent, settled, reportFailure } = open({
    async write() {
      if (fails) throw new Error('no answer');
      return { isSaved: true, view: liked };
    },
  });
  controller.selectAttitude('like');
  await settled();
  expect(reportFailure).toHaveBeenCalledOnce();
  expect(controller.selectAttitude('dislike')).toBe(false);
  fails = false;
  expect(controller.selectAttitude('like')).toBe(true);
  await settled();
  expect(sent.map(({ requestId }) => requestId)).toEqual(['r1', 'r1']);
  expect(controller.getSnapshot().view).toEqual(liked);
});

it('reads the opinion again after a refusal, and drops what it read during a change', async () => {
  const refused = open({ stored: liked, write: () => Promise.reject(new Error('refused')) });
  refused.controller.selectAttitude('dislike');
  await vi.waitFor(() => expect(refused.controller.getSnapshot().view).toEqual(liked));
  expect(refused.controller.getSnapshot().blocked).toBe(false);

  const { controller, settled } = open();
  const loading = controller.loadState();
  controller.selectAttitude('like');
  await Promise.all([loading, settled()]);
  expect(controller.getSnapshot().view?.attitude).toBe('like');
});

const withOther = { ...reasons, otherOptionId: 'a' };

it.each<[string, AnswerFeedbackForm, Attitude, FeedbackScene, string, string]>([
  ['a comment form', commentForm, 'like', 'RESULT', 'text', 'always'],
  ['a form without reasons', { ...reasons, options: [] }, 'like', 'RESULT', 'text', 'always'],
  ['reasons for a like', reasons, 'like', 'RESULT', 'options', 'other'],
  ['reasons for a dislike', reasons, 'dislike', 'RESULT', 'options', 'always'],
  ['reasons before an opinion', reasons, 'none', 'RESULT', 'options', 'always'],
  ['reasons with an open one', withOther, 'none', 'RESULT', 'options', 'other'],
  ['a stopped turn', commentForm, 'none', 'INTERRUPTION', 'options', 'always'],
])('shows %s', async (_case, form, attitude, scene, kind, commentMode) => {
  const { controller } = open({ stored: { ...liked, attitude }, form, scene });
  await controller.loadState();
  await controller.openForm();
  expect(controller.getFormDisplay()).toMatchObject({ kind, commentMode, commentMaxLength: 10 });
});
