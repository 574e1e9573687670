import { useAtom } from 'jotai';
import { languageChoiceAtom, languageNames } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { themeChoiceAtom } from '#renderer/platform/theme/theme.ts';
import { SettingsChoice, SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import { TaskFolderRow } from './task-folder-row.tsx';

export default function GeneralPage() {
  const [theme, setTheme] = useAtom(themeChoiceAtom);
  const [language, setLanguage] = useAtom(languageChoiceAtom);
  const system = { value: 'system', label: t('settings.sameAsSystem') } as const;
  const themes = [
    system,
    { value: 'light', label: t('settings.light') },
    { value: 'dark', label: t('settings.dark') },
  ] as const;
  const languages = [
    system,
    { value: 'en', label: languageNames.en },
    { value: 'zh', label: languageNames.zh },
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
        title={t('settings.language')}
        value={language}
        options={languages}
        onChange={setLanguage}
      />
      <TaskFolderRow />
    </SettingsGroup>
  );
}
