import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { CommandShortcuts, Keys } from './command-shortcuts.tsx';

interface Shortcut {
  title: LabelKey;
  keys: readonly string[];
}

const whileWriting: readonly Shortcut[] = [
  { title: 'settings.keyboard.send', keys: ['enter'] },
  { title: 'settings.keyboard.newLine', keys: ['shift+enter'] },
  { title: 'composer.stop', keys: ['escape'] },
  { title: 'settings.keyboard.read', keys: ['pageup', 'pagedown'] },
];

const whenAsked: readonly Shortcut[] = [
  { title: 'interaction.approve', keys: ['mod+enter'] },
  { title: 'interaction.deny', keys: ['escape'] },
];

const inTaskList: readonly Shortcut[] = [
  { title: 'settings.keyboard.move', keys: ['arrowup', 'arrowdown'] },
  { title: 'settings.keyboard.open', keys: ['enter'] },
  { title: 'settings.keyboard.rename', keys: ['F2'] },
  { title: 'settings.keyboard.reorder', keys: ['alt+arrowup', 'alt+arrowdown'] },
  { title: 'settings.keyboard.delete', keys: ['delete'] },
];

export default function KeyboardPage() {
  return (
    <>
      <CommandShortcuts />
      <ShortcutGroup title={t('settings.keyboard.writing')} shortcuts={whileWriting} />
      <ShortcutGroup title={t('settings.keyboard.asked')} shortcuts={whenAsked} />
      <ShortcutGroup title={t('settings.keyboard.tasks')} shortcuts={inTaskList} />
    </>
  );
}

function ShortcutGroup({ title, shortcuts }: { title: string; shortcuts: readonly Shortcut[] }) {
  return (
    <SettingsGroup title={title}>
      {shortcuts.map((shortcut) => (
        <div key={shortcut.title} className="flex min-h-10 items-center gap-4 px-4">
          <span className="flex-1">{t(shortcut.title)}</span>
          {shortcut.keys.map((keys) => (
            <Keys key={keys} keys={keys} />
          ))}
        </div>
      ))}
    </SettingsGroup>
  );
}
