import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { Pencil } from 'lucide-react';
import { useState } from 'react';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { nameKeys } from '#renderer/platform/design/key-hint.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import { getLocalizedDisplayName } from '#shared/profile/product.ts';
import { doubleTapShortcut, noShortcut, type ShortcutStatus } from '#shared/quick-pick.ts';
import { Keys } from './command-shortcuts.tsx';
import { GlobalHotkeyDialog } from './global-hotkey-dialog.tsx';

/** The modifier that is tapped twice unless the user has stored another one. */
const tappedKey = 'ctrl';

/** Lets the user change the shortcut that opens the quick pick while another program is in front. */
export function QuickPickSettingsBody() {
  const { quickPick } = useRpc();
  const queryClient = useQueryClient();
  const query = quickPick.getShortcut.queryOptions();
  const { data: status } = useQuery(query);
  const [isRecording, setIsRecording] = useState(false);
  const change = useMutation({
    ...quickPick.setShortcut.mutationOptions(),
    onSuccess: (result) => setIsRecording(isRefused(result)),
    onSettled: () => queryClient.invalidateQueries(query),
  });
  if (!status) return null;

  const title = t('globalShortcuts.quickPick');
  const isOn = status.state !== 'off';
  const tried = change.variables?.shortcut ?? status.shortcut;
  const refused = change.data && isRefused(change.data) ? change.data : undefined;
  const problem = describeProblem(refused ?? status, refused ? tried : status.shortcut);
  const doubleTap = t('globalShortcuts.doubleTap', { key: nameKeys(tappedKey) });
  const save = (shortcut: string): void => change.mutate({ shortcut });
  return (
    <SettingsGroup title={t('globalShortcuts.title')}>
      <div className="flex min-h-14 items-center gap-3 px-4 py-2.5">
        <div className="flex-1">
          <p>{title}</p>
          <p className="text-small text-muted">{t('globalShortcuts.quickPick.text')}</p>
          {problem && !isRecording && (
            <p role="alert" className="text-small text-danger">
              {problem}
            </p>
          )}
        </div>
        {status.shortcut === doubleTapShortcut ? (
          <span className="text-small">{doubleTap}</span>
        ) : (
          <Keys keys={status.shortcut} />
        )}
        <Menu
          align="end"
          entries={[
            { label: t('shortcuts.change'), onSelect: () => setIsRecording(true) },
            {
              label: t('globalShortcuts.useDoubleTap', { key: nameKeys(tappedKey) }),
              onSelect: () => save(doubleTapShortcut),
            },
          ]}
        >
          <IconButton
            icon={Pencil}
            label={t('shortcuts.edit', { command: title })}
            disabled={!isOn}
          />
        </Menu>
        <Switch
          label={t('shortcuts.dialog', { command: title })}
          isOn={isOn}
          onChange={(next) => save(next ? status.shortcut : noShortcut)}
        />
      </div>
      {isRecording && (
        <GlobalHotkeyDialog
          title={title}
          isBusy={change.isPending}
          problem={refused && problem}
          onEdit={change.reset}
          onSave={save}
          onClose={() => {
            setIsRecording(false);
            change.reset();
          }}
        />
      )}
    </SettingsGroup>
  );
}

function isRefused({ state }: ShortcutStatus): boolean {
  return state !== 'active' && state !== 'off';
}

function describeProblem({ state }: ShortcutStatus, shortcut: string): string | undefined {
  const product = getLocalizedDisplayName([document.documentElement.lang]);
  const keys =
    shortcut === doubleTapShortcut
      ? t('globalShortcuts.doubleTap', { key: nameKeys(tappedKey) })
      : nameKeys(shortcut);
  switch (state) {
    case 'taken':
      return t('globalShortcuts.state.taken', { keys });
    case 'invalid':
      return t('globalShortcuts.state.invalid', { keys });
    case 'unsupported':
      return t('globalShortcuts.state.unsupported');
    case 'permission':
      return t('globalShortcuts.state.permission', { product });
    case 'active':
    case 'off':
      return undefined;
  }
}
