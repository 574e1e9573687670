import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import {
  type ShortcutDefinition,
  shortcutDefinitions,
} from '#shared/keyboard/shortcut-definitions.ts';
import { CommandShortcuts, Keys } from './command-shortcuts.tsx';
import { QuickPickSettingsBody } from './global-shortcuts.tsx';

export default function KeyboardPage() {
  return (
    <>
      <QuickPickSettingsBody />
      <CommandShortcuts />
      <ShortcutGroup title={t('settings.keyboard.writing')} place="composer" />
      <ShortcutGroup title={t('settings.keyboard.asked')} place="request" />
      <ShortcutGroup title={t('settings.keyboard.tasks')} place="task-list" />
    </>
  );
}

interface ShortcutGroupProps extends Pick<ShortcutDefinition, 'place'> {
  title: string;
}

function ShortcutGroup({ title, place }: ShortcutGroupProps) {
  const shortcuts = shortcutDefinitions.filter((shortcut) => shortcut.place === place);
  return (
    <SettingsGroup title={title}>
      {shortcuts.map((shortcut) => (
        <div key={shortcut.id} className="flex min-h-10 items-center gap-4 px-4">
          <span className="flex-1">{t(shortcut.title)}</span>
          {shortcut.keys.map((keys) => (
            <Keys key={keys} keys={keys} />
          ))}
        </div>
      ))}
    </SettingsGroup>
  );
}
