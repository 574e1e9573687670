import type { DialogKit } from './dialog-kit.ts';

export interface MessageRequest {
  isAlert: boolean;
  text: string;
  detail?: string;
  buttons: string[];
  cancel: number;
}

/** Answers the index of the button. Pages run this function as text: it may use nothing from outside. */
export function showMessage(kit: DialogKit, request: MessageRequest): Promise<number> {
  return kit.open<number>({
    cancelled: request.cancel,
    role: request.isAlert ? 'alertdialog' : 'dialog',
    fill(dialog, finish) {
      const buttons = request.buttons.map((textContent, index) =>
        kit.element('button', {
          textContent,
          className: index === 0 ? 'main' : '',
          autofocus: index === 0,
          onclick: () => finish(index),
        }),
      );
      dialog.append(
        kit.element('h1', { textContent: request.text }),
        request.detail ? kit.element('p', { textContent: request.detail }) : '',
        kit.element('div', { className: 'end' }, ...buttons),
      );
    },
  });
}
