import { expect, it, onTestFinished } from 'vitest';
import { isBrowserKey, suppressBrowserHabits } from '#shared/browser-habits.ts';

it.each([
  ['a new window', { key: 'n', ctrlKey: true }, true, false],
  ['a new window on a Russian keyboard', { key: 'т', code: 'KeyN', ctrlKey: true }, true, false],
  ['a new window on a Mac', { key: 'n', metaKey: true }, false, true],
  ['reloading without the cache', { key: 'R', ctrlKey: true, shiftKey: true }, true, false],
  ['reloading', { key: 'F5' }, true, true],
  ['clearing data', { key: 'Delete', ctrlKey: true, shiftKey: true }, true, false],
  ['copying', { key: 'c', ctrlKey: true }, false, false],
  ['pasting as plain text', { key: 'V', ctrlKey: true, shiftKey: true }, false, false],
  ['a larger page', { key: '+', ctrlKey: true }, false, false],
  [
    'the letter "ń" in Polish',
    { key: 'ń', code: 'KeyN', ctrlKey: true, altKey: true },
    false,
    false,
  ],
  ['deleting a word', { key: 'Backspace', ctrlKey: true }, false, false],
  ['quitting on a Mac', { key: 'q', metaKey: true }, false, false],
  ['leaving a dialog', { key: 'Escape' }, false, false],
])('the key for %s', (_what, key, isElsewhere, isOnMac) => {
  const event = new KeyboardEvent('keydown', key);
  expect([isBrowserKey(event, false), isBrowserKey(event, true)]).toEqual([isElsewhere, isOnMac]);
});

it('leaves the browser nothing to do, but only after the page', () => {
  suppressBrowserHabits({ isMac: false, isBrowserKey });
  const dispatch = (event: Event, target: EventTarget = document.body): boolean => {
    target.dispatchEvent(event);
    return event.defaultPrevented;
  };
  const press = () =>
    dispatch(new KeyboardEvent('keydown', { key: 'n', ctrlKey: true, ...bubbling }));
  const bubbling = { bubbles: true, cancelable: true };
  expect(press()).toBe(true);
  const wasTaken: boolean[] = [];
  const shortcut = (event: Event): void => void wasTaken.push(event.defaultPrevented);
  window.addEventListener('keydown', shortcut);
  onTestFinished(() => window.removeEventListener('keydown', shortcut));
  press();
  press();
  expect(wasTaken).toEqual([false, false]);

  const drag = (type: string, target?: Element) => {
    const dataTransfer = { types: [type], dropEffect: 'copy' };
    const event = Object.assign(new Event('dragover', bubbling), { dataTransfer });
    return [dispatch(event, target), dataTransfer.dropEffect];
  };
  expect(drag('Files')).toEqual([true, 'none']);
  expect(drag('text/uri-list')).toEqual([true, 'none']);
  expect(drag('text/plain')).toEqual([false, 'copy']);

  const field = document.body.appendChild(document.createElement('input'));
  onTestFinished(() => field.remove());
  expect(drag('text/uri-list', field)).toEqual([false, 'copy']);
  expect(dispatch(new MouseEvent('contextmenu', bubbling))).toBe(true);
  expect(dispatch(new MouseEvent('contextmenu', bubbling), field)).toBe(true);
});
