import type { DialogKit } from './dialog-kit.ts';

export interface MessageRequest {
  isAlert: boolean;
  text: string;
  detail?: string;
  buttons: string[];
  cancel: number;
  isUnexpected?: boolean;
}

/**
 * Shows a message and returns the index of the chosen button. This function is serialised for pages and may
 * reference nothing outside itself.
 */
export function showMessage(kit: DialogKit, request: MessageRequest): Promise<number> {
  return kit.open<number>({
    cancelled: request.cancel,
    role: request.isAlert ? 'alertdialog' : 'dialog',
    fill(dialog, finish) {
      const { isUnexpected = false } = request;
      const buttons = request.buttons.map((textContent, index) =>
        kit.element('button', {
          textContent,
          className: index === 0 ? 'main' : '',
          autofocus: index === 0 && !isUnexpected,
          disabled: isUnexpected,
          onclick: () => finish(index),
        }),
      );
      dialog.append(
        kit.element('h1', { textContent: request.text }),
        request.detail ? kit.element('p', { textContent: request.detail }) : '',
        kit.element('div', { className: 'end' }, ...buttons),
      );
      if (!isUnexpected) return;
      // Whoever is typing goes on for a while, and a click that began before the dialog appeared ends soon.
      dialog.autofocus = true;
      setTimeout(() => buttons.forEach((button) => (button.disabled = false)), 600);
    },
  });
}
