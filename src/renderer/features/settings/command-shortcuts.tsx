import { useAtom } from 'jotai';
import { Pencil } from 'lucide-react';
import { useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { IconButton } from '#renderer/platform/design/icon-button.tsx';
import { nameKeys } from '#renderer/platform/design/key-hint.tsx';
import { Menu } from '#renderer/platform/design/menu.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { commandRegistry } from '#renderer/platform/workbench/commands.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import {
  alternativeKeyOf,
  defaultShortcutSettings,
  hotkeysOf,
  type ShortcutSettings,
  shortcutSettingsAtom,
  toggleShortcutBinding,
} from '#renderer/platform/workbench/shortcut-settings.ts';
import { findOtherOwner, HotkeyDialog } from './hotkey-dialog.tsx';

/** Lists the commands that work anywhere, and lets the user change their keys. */
export function CommandShortcuts() {
  const [settings, setSettings] = useAtom(shortcutSettingsAtom);
  return (
    <SettingsGroup title={t('settings.keyboard.anywhere')}>
      {commandRegistry.list().map(({ command, presentation }) => (
        <CommandRow key={command} command={command} title={t(presentation.title)} />
      ))}
      {Object.keys(settings.bindings).length > 0 && (
        <div className="flex justify-end px-4 py-2">
          <Button size="small" onClick={() => setSettings(defaultShortcutSettings)}>
            {t('shortcuts.resetAll')}
          </Button>
        </div>
      )}
    </SettingsGroup>
  );
}

function CommandRow({ command, title }: { command: string; title: string }) {
  const [settings, setSettings] = useAtom(shortcutSettingsAtom);
  const [editedKey, setEditedKey] = useState<string>();
  const { primary, alternative } = hotkeysOf(command, settings);
  const isOn = !(command in settings.disabledBindings);
  const alt = alternativeKeyOf(command);
  const bind = (key: string, hotkey: string | null): void => {
    setSettings({ ...settings, bindings: { ...settings.bindings, [key]: hotkey } });
    setEditedKey(undefined);
  };
  const menu = [
    { label: t('shortcuts.change'), onSelect: () => setEditedKey(command) },
    alternative
      ? { label: t('shortcuts.removeSecond'), onSelect: () => bind(alt, null) }
      : { label: t('shortcuts.addSecond'), onSelect: () => setEditedKey(alt) },
  ];
  return (
    <div className="flex min-h-10 items-center gap-3 px-4">
      <span className="flex-1">{title}</span>
      {[...new Set([primary, alternative])].map((keys) => keys && <Keys key={keys} keys={keys} />)}
      {isOn && !primary && !alternative && (
        <span className="text-small text-muted">{t('shortcuts.none')}</span>
      )}
      <Menu entries={menu} align="end">
        <IconButton
          icon={Pencil}
          label={t('shortcuts.edit', { command: title })}
          disabled={!isOn}
        />
      </Menu>
      <Switch
        label={t('shortcuts.dialog', { command: title })}
        isOn={isOn}
        onChange={(next) =>
          setSettings(withoutTakenKeys(toggleShortcutBinding(settings, command, next), command))
        }
      />
      {editedKey && (
        <HotkeyDialog
          command={command}
          title={title}
          onSave={(hotkey) => bind(editedKey, hotkey)}
          onClose={() => setEditedKey(undefined)}
        />
      )}
    </div>
  );
}

/** Another command may have got the keys of a shortcut that was switched off. */
function withoutTakenKeys(settings: ShortcutSettings, command: string): ShortcutSettings {
  const { primary, alternative } = hotkeysOf(command, settings);
  const isTaken = (hotkey?: string): boolean =>
    hotkey !== undefined && findOtherOwner(hotkey, command) !== undefined;
  const bindings = {
    ...settings.bindings,
    ...(isTaken(primary) && { [command]: null }),
    ...(isTaken(alternative) && { [alternativeKeyOf(command)]: null }),
  };
  return { ...settings, bindings };
}

export function Keys({ keys }: { keys: string }) {
  return (
    <kbd className="rounded-control bg-sunken px-2 py-1 font-sans text-small">{nameKeys(keys)}</kbd>
  );
}
