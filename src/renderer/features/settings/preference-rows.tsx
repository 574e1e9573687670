import { useAtom } from 'jotai';
import { languageChoiceAtom, languageNames } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { processFoldingAtom } from '#renderer/platform/workbench/process-folding.ts';
import { SettingsChoice, SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';

export function LanguageSetting({ grouped = true }: { grouped?: boolean }) {
  const [language, setLanguage] = useAtom(languageChoiceAtom);
  const row = (
    <SettingsChoice
      title={t('preferences.language.label')}
      text={t('preferences.language.description')}
      value={language}
      options={[
        { value: 'system', label: t('settings.sameAsSystem') },
        { value: 'en', label: languageNames.en },
        { value: 'zh', label: languageNames.zh },
      ]}
      onChange={setLanguage}
    />
  );
  return grouped ? <SettingsGroup>{row}</SettingsGroup> : row;
}

export function ProcessFoldingSetting() {
  const [folding, setFolding] = useAtom(processFoldingAtom);
  return (
    <SettingsChoice
      title={t('experimental.processFolding.label')}
      text={t('experimental.processFolding.description')}
      value={folding}
      options={(['result', 'process'] as const).map((value) => ({
        value,
        label: t(`experimental.processFolding.options.${value}`),
      }))}
      onChange={setFolding}
    />
  );
}
