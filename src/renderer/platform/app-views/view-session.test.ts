import { expect, onTestFinished, test } from 'vitest';
import { delay } from '#shared/async/abort.ts';
import { eventually } from '#test/eventually.ts';
import { ViewSession } from './view-session.ts';

test('a load that fails late does not end the one that has replaced it', async () => {
  const failures: ((error: Error) => void)[] = [];
  const openView = { mutate: () => new Promise((_resolve, reject) => failures.push(reject)) };
  const conversation = { chatId: 'chat', subChatId: 'sub' };
  const session = new ViewSession({
    opening: { appId: 'app', viewId: 'view', layoutId: 'layout', conversation },
    environment: { theme: 'light', locale: 'en' },
    procedures: { openView },
  } as unknown as ConstructorParameters<typeof ViewSession>[0]);
  onTestFinished(() => session.release(false));
  session.load();
  await eventually(() => failures.length).toBe(1);
  session.load();
  await eventually(() => failures.length).toBe(2);
  failures[0]!(new Error('Too late'));
  await delay(0);
  expect(session.getState()).toBe('loading');
  failures[1]!(new Error('The App is unavailable'));
  await eventually(session.getState).toBe('failed');
});
