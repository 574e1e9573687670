import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { AppFeedbackPresenter } from './feedback-presenter.ts';

beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

function setUp() {
  const answers: Record<string, unknown> = {};
  const log: unknown[] = [];
  const hidden = new Set<string>();
  const presenter = new AppFeedbackPresenter({
    isInteractive: (routeId) => !hidden.has(routeId),
    dismissToast: (id) => log.push(['dismiss', id]),
    onToastTerminal: (_toast, id, source) => log.push(['ended', id, source]),
    onEvent: ({ name, type, close_source: source }) => log.push([name, type, source]),
  });
  const ask = (requestId: string, { routeId = 'view', lifeMs = 60_000 } = {}): void =>
    presenter.addAlert(
      {
        requestId,
        routeId,
        bindingId: 'binding',
        appName: 'App',
        input: { message: requestId },
        deadlineAt: Date.now() + lifeMs,
      },
      (answer) => (answers[requestId] = answer.ok ? answer.confirmed : answer.message),
    );
  const current = () => presenter.getCurrent()?.requestId;
  return { presenter, ask, answers, hidden, current, log };
}

test('alerts show one after another, and only while their view can be seen', () => {
  const { presenter, ask, answers, hidden, current } = setUp();
  ask('first');
  ask('second');
  ask('third', { routeId: 'other' });
  expect(current()).toBe('first');
  presenter.closeAlert('first', true);
  expect(current()).toBe('second');
  hidden.add('view');
  vi.advanceTimersByTime(1000);
  expect([current(), answers]).toEqual([
    'third',
    { first: true, second: 'Feedback View is no longer interactive' },
  ]);
  presenter.closeAlert('third', false);
  expect([answers.third, vi.getTimerCount()]).toEqual([false, 0]);
});

test('a dialog of ours interrupts the shown alert, and holds the others back', () => {
  const { presenter, ask, answers, current } = setUp();
  ask('shown');
  presenter.markAlertShown('shown');
  ask('waiting');
  presenter.setPresentationState(true, true);
  expect([answers, current()]).toEqual([{ shown: 'A host modal interrupted feedback' }, undefined]);
  presenter.setPresentationState(false, true);
  expect(current()).toBe('waiting');
});

test('an expired alert is reported as such, even in a hidden window', () => {
  const { presenter, ask, answers } = setUp();
  ask('expired', { lifeMs: 100 });
  vi.setSystemTime(Date.now() + 100);
  presenter.setPresentationState(false, false);
  expect(answers).toEqual({ expired: 'Feedback request expired' });
});

test('toasts report who has closed them, and everything ends with its view or the presenter', () => {
  const { presenter, ask, answers, log } = setUp();
  const show = (id: string, routeId = 'view'): void =>
    presenter.setToast(id, { routeId, app: { id: 'app' }, input: {} });
  for (const id of ['a', 'b', 'c']) show(id);
  presenter.endToast('a');
  presenter.endToast('a', 'user');
  presenter.endToast('b', 'user');
  ask('one', { routeId: 'other' });
  ask('two');
  presenter.releaseView('view');
  expect(answers).toEqual({ two: 'Feedback presenter was released' });
  expect(log).toEqual([
    ['dismiss', 'a'],
    ['ended', 'a', 'api'],
    ['dismiss', 'b'],
    ['ended', 'b', 'user'],
    ['action', 'info', 'user'],
    ['result', 'info', 'user'],
    ['dismiss', 'c'],
    ['ended', 'c', 'owner-release'],
    ['result', 'info', 'owner-release'],
  ]);
  ask('three');
  presenter.dispose();
  ask('late');
  const released = 'Feedback presenter was released';
  expect(answers).toEqual({ one: released, two: released, three: released, late: released });
});
