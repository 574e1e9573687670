import type { PageInput } from '../api.ts';

type InputEvent = readonly [method: string, event: object];

/** Returns the browser's events for an action, in order. */
export function toInputEvents(input: PageInput): InputEvent[] {
  switch (input.kind) {
    case 'click': {
      const { x, y } = input;
      const press = { x, y, button: 'left', clickCount: 1 };
      return [
        ['Input.dispatchMouseEvent', { type: 'mouseMoved', x, y }],
        ['Input.dispatchMouseEvent', { type: 'mousePressed', ...press, buttons: 1 }],
        ['Input.dispatchMouseEvent', { type: 'mouseReleased', ...press }],
      ];
    }
    case 'wheel': {
      const { x, y, deltaX, deltaY } = input;
      return [['Input.dispatchMouseEvent', { type: 'mouseWheel', x, y, deltaX, deltaY }]];
    }
    case 'key': {
      const { key, code, keyCode: windowsVirtualKeyCode, text } = input;
      const common = { key, code, windowsVirtualKeyCode };
      const type = text === undefined ? 'rawKeyDown' : 'keyDown';
      return [
        ['Input.dispatchKeyEvent', { type, ...common, text }],
        ['Input.dispatchKeyEvent', { type: 'keyUp', ...common }],
      ];
    }
    case 'text':
      return [['Input.insertText', { text: input.text }]];
  }
}
