import { useMutation, useQueryClient, useSuspenseQuery } from '@tanstack/react-query';
import { type ReactNode, useEffect, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { confirm } from '#renderer/platform/design/confirm.tsx';
import { Select } from '#renderer/platform/design/select.tsx';
import { showErrorToast } from '#renderer/platform/design/toast.tsx';
import { Switch } from '#renderer/platform/design/switch.tsx';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import { t } from '#renderer/platform/locale/t.ts';
import {
  SettingsChoice,
  SettingsGroup,
  SettingsRow,
} from '#renderer/platform/workbench/settings-row.tsx';
import type { VoiceSettings } from '#shared/voice/input-settings.ts';
import {
  type VoiceHistoryRetention,
  voiceHistoryRetentionSchema,
} from '#shared/voice/voice-words.ts';
import { HintsDialog, HistoryDialog, HotwordsDialog } from './remembered-dialogs.tsx';
import { SpeechServerRow } from './speech-server-row.tsx';

/** The languages that most speech servers know. */
const languages =
  'ar cs da de el en es fi fr he hi hu id it ja ko ms nl no pl pt ro ru sv th tr uk vi zh';
/** Chromium lists the default device a second time under these ids. */
const aliases = new Set(['default', 'communications']);
const dialogs = { words: HotwordsDialog, hints: HintsDialog, history: HistoryDialog };

type SwitchName = {
  [Name in keyof VoiceSettings]: VoiceSettings[Name] extends boolean ? Name : never;
}[keyof VoiceSettings];

export default function VoiceInputSettingsBody() {
  const { voice } = useRpc();
  const settings = useSuspenseQuery(voice.getSettings.queryOptions()).data;
  const queryClient = useQueryClient();
  const update = useMutation({
    ...voice.updateSettings.mutationOptions(),
    onSettled: () => queryClient.invalidateQueries(voice.getSettings.queryFilter()),
  });
  const [openDialog, setOpenDialog] = useState<keyof typeof dialogs>();
  const Remembered = openDialog && dialogs[openDialog];
  const change = (values: Partial<VoiceSettings>): void => update.mutate(values);
  /** Shows a click at once. */
  const shown = { ...settings, ...(update.isPending && update.variables) };

  const renderOpener = (remembered: keyof typeof dialogs) => {
    const action = t(`voice.${remembered}.open`);
    const title = t(`voice.${remembered}.title`);
    return (
      <Button
        kind="quiet"
        aria-label={t('voice.open', { action, title })}
        onClick={() => setOpenDialog(remembered)}
      >
        {action}
      </Button>
    );
  };
  const renderSwitch = (name: SwitchName, remembered?: keyof typeof dialogs) => (
    <SettingsRow title={t(`voice.settings.${name}`)} text={t(`voice.settings.${name}.text`)}>
      {remembered && renderOpener(remembered)}
      <Switch
        label={t(`voice.settings.${name}`)}
        isOn={shown[name]}
        onChange={(isOn) => change({ [name]: isOn })}
      />
    </SettingsRow>
  );

  return (
    <>
      <SettingsGroup>
        <SpeechServerRow />
        {renderSwitch('enabled')}
      </SettingsGroup>
      <SettingsGroup title={t('voice.settings.speaking')}>
        <LanguageChoice value={shown.language} onChange={(language) => change({ language })} />
        <MicrophoneChoice
          value={shown.audioDeviceId}
          onChange={(audioDeviceId) => change({ audioDeviceId })}
        />
        {renderSwitch('voiceprintEnabled')}
      </SettingsGroup>
      <SettingsGroup title={t('voice.settings.writing')}>
        {renderSwitch('polishEnabled')}
        {settings.canAutoSendAfterInsert && renderSwitch('autoSendAfterInsertEnabled')}
        {renderSwitch('hotwordsEnabled', 'words')}
        {renderSwitch('learningEnabled')}
        {renderSwitch('memoryEnabled', 'hints')}
        <HistorySetting value={shown.historyRetention} onChange={change}>
          {renderOpener('history')}
        </HistorySetting>
      </SettingsGroup>
      {Remembered && <Remembered onClose={() => setOpenDialog(undefined)} />}
    </>
  );
}

interface HistorySettingProps {
  value: VoiceHistoryRetention;
  onChange: (values: Pick<VoiceSettings, 'historyRetention'>) => void;
  children: ReactNode;
}

/** Says how many spoken texts are kept. The user is asked before any are deleted. */
function HistorySetting({ value, onChange, children }: HistorySettingProps) {
  const { voice } = useRpc();
  const queryClient = useQueryClient();
  const changeRetention = async (historyRetention: VoiceHistoryRetention): Promise<void> => {
    if (historyRetention !== 'recent') {
      const isLastKept = historyRetention === 'last';
      const texts = await queryClient.fetchQuery(voice.listHistory.queryOptions());
      const question = {
        title: t(isLastKept ? 'voice.settings.history.last.title' : 'voice.history.clear.title'),
        action: t(isLastKept ? 'voice.settings.history.last' : 'voice.clear'),
        isDangerous: true,
      };
      if (texts.length > (isLastKept ? 1 : 0) && !(await confirm(question))) return;
    }
    onChange({ historyRetention });
  };
  return (
    <SettingsRow title={t('voice.settings.history')} text={t('voice.settings.history.text')}>
      {children}
      <Select
        isLabelHidden
        label={t('voice.settings.history')}
        value={value}
        options={voiceHistoryRetentionSchema.options.map((each) => ({
          value: each,
          label: t(`voice.settings.history.${each}`),
        }))}
        onChange={(historyRetention) =>
          void changeRetention(historyRetention).catch(showErrorToast)
        }
      />
    </SettingsRow>
  );
}

interface ChoiceProps {
  value: string | null;
  onChange: (value: string | null) => void;
}

function LanguageChoice({ value, onChange }: ChoiceProps) {
  const names = new Intl.DisplayNames(document.documentElement.lang, { type: 'language' });
  const options = languages
    .split(' ')
    .map((code) => ({ value: code, label: names.of(code) ?? code }))
    .toSorted((a, b) => a.label.localeCompare(b.label));
  return (
    <SettingsChoice
      title={t('voice.settings.language')}
      value={value ?? 'application'}
      options={[{ value: 'application', label: t('voice.settings.language.same') }, ...options]}
      onChange={(next) => onChange(next === 'application' ? null : next)}
    />
  );
}

function MicrophoneChoice({ value, onChange }: ChoiceProps) {
  const microphones = useMicrophones();
  const isMissing = value !== null && !microphones.some(({ deviceId }) => deviceId === value);
  const options = microphones.map(({ deviceId, label }, index) => ({
    value: deviceId,
    label: label || t('voice.settings.microphone.number', { number: index + 1 }),
  }));
  return (
    <SettingsChoice
      title={t('voice.settings.microphone')}
      value={value ?? 'default'}
      options={[
        { value: 'default', label: t('voice.settings.microphone.default') },
        ...options,
        ...(isMissing ? [{ value, label: t('voice.settings.microphone.missing') }] : []),
      ]}
      onChange={(next) => onChange(next === 'default' ? null : next)}
    />
  );
}

function useMicrophones(): MediaDeviceInfo[] {
  const [microphones, setMicrophones] = useState<MediaDeviceInfo[]>([]);
  useEffect(() => {
    const { mediaDevices } = navigator;
    const isMicrophone = ({ kind, deviceId }: MediaDeviceInfo): boolean =>
      kind === 'audioinput' && !aliases.has(deviceId);
    const read = (): void =>
      void mediaDevices
        .enumerateDevices()
        .then((devices) => setMicrophones(devices.filter(isMicrophone)));
    read();
    mediaDevices.addEventListener('devicechange', read);
    return () => mediaDevices.removeEventListener('devicechange', read);
  }, []);
  return microphones;
}
