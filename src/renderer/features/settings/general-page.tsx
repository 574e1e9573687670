import { useAtom } from 'jotai';
import { isMac, nameKeys } from '#renderer/platform/design/key-hint.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import { fontStyleAtom, fontStyleSchema } from '#renderer/platform/theme/font-style.ts';
import { themeChoiceAtom } from '#renderer/platform/theme/theme.ts';
import { SettingsChoice, SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import { AutoLaunchRow } from './auto-launch-row.tsx';
import { CloseWindowRow } from './close-window-row.tsx';
import { LanguageSetting, ProcessFoldingSetting } from './preference-rows.tsx';
import { PromptSuggestionsRow } from './prompt-suggestions-row.tsx';
import { TaskFolderRow } from './task-folder-row.tsx';

export default function GeneralPage() {
  const [theme, setTheme] = useAtom(themeChoiceAtom);
  const [fontStyle, setFontStyle] = useAtom(fontStyleAtom);
  const system = { value: 'system', label: t('settings.sameAsSystem') } as const;
  const themes = [
    system,
    { value: 'light', label: t('settings.light') },
    { value: 'dark', label: t('settings.dark') },
  ] as const;
  return (
    <SettingsGroup>
      <SettingsChoice
        title={t('settings.theme')}
        value={theme}
        options={themes}
        onChange={setTheme}
      />
      <SettingsChoice
        title={t('settings.font')}
        text={t('settings.font.text', { key: nameKeys('mod') })}
        value={fontStyle}
        options={fontStyleSchema.options.map((value) => ({
          value,
          label: t(`settings.font.${value}`),
        }))}
        onChange={setFontStyle}
      />
      <LanguageSetting grouped={false} />
      <ProcessFoldingSetting />
      <PromptSuggestionsRow />
      <TaskFolderRow />
      <AutoLaunchRow />
      {/* On a Mac, the last window always hides. */}
      {!isMac && <CloseWindowRow />}
    </SettingsGroup>
  );
}
