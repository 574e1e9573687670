import { expect, it } from 'vitest';
import { toKeyAction, toWheelAction } from './guest-input.ts';

it.each([
  { name: 'a letter', init: { key: 'a', keyCode: 65 }, text: 'a', modifiers: 0 },
  { name: 'Enter', init: { key: 'Enter', keyCode: 13 }, text: '\r', modifiers: 0 },
  {
    name: 'a character outside the basic plane',
    init: { key: '𠮷', keyCode: 0 },
    text: '𠮷',
    modifiers: 0,
  },
  { name: 'an arrow', init: { key: 'ArrowUp', shiftKey: true }, text: undefined, modifiers: 8 },
  { name: 'a shortcut', init: { key: 'b', ctrlKey: true }, text: undefined, modifiers: 2 },
  {
    name: 'a character that needs AltGr',
    init: { key: '@', ctrlKey: true, altKey: true, modifierAltGraph: true },
    text: '@',
    modifiers: 3,
  },
])('passes $name on', ({ init, text, modifiers }) => {
  const event = new KeyboardEvent('keydown', init);
  const hasAltGraph = 'modifierAltGraph' in init;
  Object.defineProperty(event, 'getModifierState', { value: () => hasAltGraph });
  expect(toKeyAction(event)).toMatchObject({ kind: 'down', key: init.key, text, modifiers });
});

it.each([
  { name: 'an input method', init: { key: 'Process', keyCode: 229 } },
  { name: 'a dead key', init: { key: 'Dead', keyCode: 0 } },
  { name: 'Paste', init: { key: 'v', code: 'KeyV', ctrlKey: true } },
  { name: 'Paste without format', init: { key: 'V', code: 'KeyV', metaKey: true, shiftKey: true } },
])('leaves the keys of $name to the browser', ({ init }) => {
  expect(toKeyAction(new KeyboardEvent('keydown', init))).toBeUndefined();
});

it('scrolls by lines and pages as far as by pixels', () => {
  const box = { left: 0, top: 0, height: 500 };
  const distances = [0, 1, 2].map((deltaMode) => {
    return toWheelAction(new WheelEvent('wheel', { deltaY: 2, deltaMode }), box).deltaY;
  });
  expect(distances).toEqual([2, 80, 1000]);
});
