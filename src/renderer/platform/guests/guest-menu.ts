import type { GuestViewState } from '#shared/guest-view.ts';
import type { MenuEntry } from '../design/menu.tsx';
import { showErrorToast } from '../design/toast.tsx';
import { t } from '../locale/t.ts';
import type { SendAction } from './guest-connection.ts';
import { readClipboard } from './guest-input.ts';

/** Returns the entries of a site's context menu. */
export function listGuestActions(state: GuestViewState, send: SendAction): MenuEntry[] {
  const command =
    (name: 'back' | 'forward' | 'reload' | 'copy' | 'cut' | 'selectAll') => (): void =>
      send({ type: 'command', command: name });
  return [
    { label: t('guests.back'), isDisabled: !state.canGoBack, onSelect: command('back') },
    { label: t('guests.forward'), isDisabled: !state.canGoForward, onSelect: command('forward') },
    { label: t('guests.reload'), onSelect: command('reload') },
    'separator',
    { label: t('edit.cut'), shortcut: 'mod+x', onSelect: command('cut') },
    { label: t('edit.copy'), shortcut: 'mod+c', onSelect: command('copy') },
    {
      label: t('edit.paste'),
      shortcut: 'mod+v',
      onSelect: () => void readClipboard().then(send).catch(showErrorToast),
    },
    { label: t('edit.selectAll'), shortcut: 'mod+a', onSelect: command('selectAll') },
  ];
}
