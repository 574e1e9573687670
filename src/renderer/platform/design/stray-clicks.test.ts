import { fireEvent } from '@testing-library/react';
import { expect, it, onTestFinished } from 'vitest';
import { ignoreStrayClicks } from './stray-clicks.ts';

it('keeps the second click of a double click from a button that has just come under the pointer', () => {
  const pressed: string[] = [];
  const addButton = (name: string): HTMLButtonElement => {
    const button = document.body.appendChild(document.createElement('button'));
    button.onclick = () => pressed.push(name);
    onTestFinished(() => button.remove());
    return button;
  };
  const [send, stop] = [addButton('Send'), addButton('Stop')];
  onTestFinished(ignoreStrayClicks());

  fireEvent.click(send, { detail: 1 });
  fireEvent.click(stop, { detail: 2 });
  expect(pressed).toEqual(['Send']);
  // A press that is cancelled leaves the focus where it is.
  expect(fireEvent.mouseDown(document.body, { detail: 2 })).toBe(false);
  // The same button can be pressed as quickly as one likes, and any button by the keyboard or a new click.
  fireEvent.click(send, { detail: 3 });
  fireEvent.click(stop, { detail: 0 });
  fireEvent.click(stop, { detail: 1 });
  expect(pressed).toEqual(['Send', 'Send', 'Stop', 'Stop']);
});
