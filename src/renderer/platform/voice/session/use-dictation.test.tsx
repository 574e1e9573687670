import { screen, within } from '@testing-library/react';
import { useRef, useState } from 'react';
import { expect, it, onTestFinished } from 'vitest';
import type { TestProcedures } from '#renderer/test/main-process.ts';
import { renderScreen, signedInAccount } from '#renderer/test/render-page.tsx';
import { eventually } from '#test/eventually.ts';
import { testIdentityScope } from '#test/identity.ts';
import { Composer } from '../../composer/composer.tsx';
import { listenForKeys } from '../../workbench/shortcuts.ts';
import { installMicrophone } from '../capture/test/fake-browser.ts';
import { useDictation } from './use-dictation.ts';

function Message() {
  const [text, setText] = useState('');
  const box = useRef<HTMLTextAreaElement>(null);
  const dictation = useDictation({ owner: 'new', source: 'composer', text, box, onSend() {} });
  const { active, start, finish, noteSent } = dictation;
  return (
    <>
      <textarea ref={box} value={text} onChange={({ target }) => setText(target.value)} />
      <button onClick={start}>Speak</button>
      <button onClick={finish}>Done</button>
      <button onClick={noteSent}>Send</button>
      <p role="status">{active?.phase}</p>
    </>
  );
}

/** Shows a message box to the named user, who can speak into it. */
async function openMessage(name = 'ann', procedures: TestProcedures = {}) {
  const microphone = installMicrophone();
  const localIdentity = { ...signedInAccount.localIdentity, scope: testIdentityScope(name) };
  const page = await renderScreen(<Message />, {
    'auth.status': () => ({ ...signedInAccount, localIdentity }),
    'voice.start': () => ({ audioDeviceId: null }),
    'voice.sendAudio': () => true,
    'voice.finish': () => ({ isComplete: true, text: 'One two.', rawText: 'one two' }),
    ...procedures,
  });
  const press = (button: string) => page.user.click(screen.getByText(button));
  const phase = (): string | null => screen.getByRole('status').textContent;
  const speak = async (): Promise<void> => {
    await press('Speak');
    (await microphone.connected).hear(new Float32Array(320));
    await eventually(phase).toBe('recording');
    await press('Done');
    await eventually(phase).toBe('');
  };
  return { ...page, microphone, press, phase, speak };
}

it('opens no microphone for a user who leaves or stops before it is ready', async () => {
  const { microphone, press, phase, unmount } = await openMessage();
  await press('Speak');
  await press('Done');
  expect(phase()).toBe('');
  await press('Speak');
  unmount();
  await new Promise((resolve) => setTimeout(resolve, 300));
  expect(microphone.getUserMedia).not.toHaveBeenCalled();
});

it('learns nothing about another user from what was spoken before', async () => {
  const learned: unknown[] = [];
  const procedures: TestProcedures = { 'voice.learn': (edit) => void learned.push(edit) };
  const ann = await openMessage('ann', procedures);
  await ann.speak();
  expect(screen.getByRole('textbox')).toHaveProperty('value', 'One two.');
  ann.unmount();
  const bob = await openMessage('bob', procedures);
  await bob.user.type(screen.getByRole('textbox'), 'Hello');
  await bob.press('Send');
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect(learned).toEqual([]);
});

/** Shows the composer beside a card whose keys are listened for in the window, and begins to speak. */
async function speakInComposer(procedures: TestProcedures = {}) {
  const microphone = installMicrophone();
  const sent: string[] = [];
  const send = async ({ prompt }: { prompt: string }): Promise<void> => void sent.push(prompt);
  const page = await renderScreen(
    <>
      <button>Card</button>
      <Composer conversation={crypto.randomUUID()} placeholder="" onSend={send} />
    </>,
    {
      'voice.start': () => ({ audioDeviceId: null }),
      'voice.sendAudio': () => true,
      ...procedures,
    },
  );
  const box = screen.getByRole('textbox', { name: 'Message' });
  await page.user.type(box, 'Anna:');
  await page.user.click(screen.getByRole('button', { name: 'Speak instead of typing' }));
  const hear = (await microphone.connected).hear.bind(await microphone.connected);
  hear(new Float32Array(320));
  await screen.findByText('Speak now');
  return { ...page, box, sent, hear };
}

it('asks before a message leaves without the speech that a failed server has left', async () => {
  const { user, box, sent, hear } = await speakInComposer({
    'voice.sendAudio': () => false,
    'voice.finish': () => ({ isComplete: false, text: '', rawText: '' }),
  });
  hear(new Float32Array(3200));
  await screen.findByRole('button', { name: 'Try again' });
  await user.type(box, '{Enter}');
  await screen.findByRole('alertdialog');
  // The second Enter of somebody who does not look changes nothing.
  await user.keyboard('{Enter}');
  expect(screen.queryByRole('alertdialog')).toBeNull();
  screen.getByRole('button', { name: 'Try again' });
  expect(sent).toEqual([]);
  await user.type(box, '{Enter}');
  await user.click(within(screen.getByRole('alertdialog')).getByRole('button', { name: 'Send' }));
  await eventually(() => sent).toEqual(['Anna:']);
});

it('asks before a new recording replaces the speech that a failed server has left', async () => {
  const { user, box, hear } = await speakInComposer({
    'voice.sendAudio': () => false,
    'voice.finish': () => ({ isComplete: false, text: '', rawText: '' }),
    'voice.retry': () => ({ isComplete: false, text: 'Hello.', rawText: 'hello' }),
  });
  const answer = async (name: string): Promise<void> => {
    await user.click(await screen.findByRole('button', { name: 'Speak instead of typing' }));
    await user.click(within(await screen.findByRole('alertdialog')).getByRole('button', { name }));
  };
  hear(new Float32Array(3200));
  await screen.findByRole('button', { name: 'Try again' });
  await answer('Cancel');
  await user.click(screen.getByRole('button', { name: 'Try again' }));
  await eventually(() => (box as HTMLTextAreaElement).value).toContain('Hello.');
  await answer('Record again');
  await screen.findByRole('button', { name: 'Discard what was said' });
  expect(screen.queryByRole('button', { name: 'Try again' })).toBeNull();
});

it('is cancelled with Escape wherever the focus is, and nothing else follows the key', async () => {
  const { user } = await speakInComposer();
  const pressed: string[] = [];
  onTestFinished(listenForKeys(({ key }) => pressed.push(key)));
  screen.getByRole('button', { name: 'Card' }).focus();
  await user.keyboard('{Escape}');
  await screen.findByRole('button', { name: 'Speak instead of typing' });
  expect(pressed).toEqual([]);
  await user.keyboard('{Escape}');
  expect(pressed).toEqual(['Escape']);
});
