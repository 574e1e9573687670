import { nameKeys } from '#renderer/platform/design/key-hint.tsx';
import type { MenuItem } from '#renderer/platform/design/menu.tsx';
import { showErrorToast, toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';

type TextField = HTMLInputElement | HTMLTextAreaElement;

/** Returns the clipboard actions that apply to an element. */
export function listEditActions(target: Element): MenuItem[] {
  const field = target.closest<TextField>('input:read-write, textarea:read-write');
  if (field) return listFieldActions(field);
  const selection = getSelection();
  const range = selection?.isCollapsed === false ? selection.getRangeAt(0).cloneRange() : undefined;
  const link = target.closest<HTMLAnchorElement>('a[href]');
  return [
    range && toItem(t('edit.copy'), () => copyRange(range), { shortcut: 'mod+c' }),
    link && toItem(t('edit.copyLink'), () => navigator.clipboard.writeText(link.href)),
  ].filter((item) => !!item);
}

// `execCommand` is the only way to edit a field that keeps its undo history and fires its input events.
function listFieldActions(field: TextField): MenuItem[] {
  const inField = (action: () => unknown) => () => {
    field.focus();
    return action();
  };
  const command = (name: string) => inField(() => document.execCommand(name));
  // Fields of type "email" and "number" do not report their selection.
  const isNothingSelected =
    field.selectionStart !== null && field.selectionStart === field.selectionEnd;
  const isDisabled = isNothingSelected || field.type === 'password';
  return [
    toItem(t('edit.cut'), command('cut'), { shortcut: 'mod+x', isDisabled }),
    toItem(t('edit.copy'), command('copy'), { shortcut: 'mod+c', isDisabled }),
    toItem(
      t('edit.paste'),
      inField(() => paste(field)),
      { shortcut: 'mod+v' },
    ),
    toItem(
      t('edit.selectAll'),
      inField(() => field.select()),
      { shortcut: 'mod+a' },
    ),
  ];
}

function toItem(label: string, action: () => unknown, options?: Partial<MenuItem>): MenuItem {
  return {
    label,
    onSelect: () => void Promise.resolve().then(action).catch(showErrorToast),
    ...options,
  };
}

/** Selects the range again, because the menu took the selection, and copies it with its formatting. */
function copyRange(range: Range): void {
  getSelection()?.removeAllRanges();
  getSelection()?.addRange(range);
  document.execCommand('copy');
}

/** Names the key instead, if the browser lets pages read the clipboard only on that key. */
function readClipboard(): Promise<ClipboardItems> {
  return navigator.clipboard.read().catch((error: unknown) => {
    if (!(error instanceof DOMException) || error.name !== 'NotAllowedError') throw error;
    toast(t('edit.pasteByKey', { shortcut: nameKeys('mod+v') }));
    return [];
  });
}

/** Sends a paste event first, so that the composer can turn images and long texts into attachments. */
async function paste(field: TextField): Promise<void> {
  const clipboardData = new DataTransfer();
  for (const item of await readClipboard()) {
    for (const type of item.types) {
      const blob = await item.getType(type);
      if (type === 'image/png') clipboardData.items.add(new File([blob], 'image.png', { type }));
      else if (type === 'text/plain') clipboardData.setData(type, await blob.text());
    }
  }
  const event = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
  const text = clipboardData.getData('text/plain');
  if (field.dispatchEvent(event) && text) document.execCommand('insertText', false, text);
}
