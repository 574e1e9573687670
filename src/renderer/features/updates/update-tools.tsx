import { useAtomValue, useSetAtom } from 'jotai';
import { useEffect, useRef, useState } from 'react';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import { Button } from '#renderer/platform/design/button.tsx';
import { TextField } from '#renderer/platform/design/field.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { languageAtom } from '#renderer/platform/locale/language.ts';
import { t } from '#renderer/platform/locale/t.ts';
import { SettingsGroup } from '#renderer/platform/workbench/settings-row.tsx';
import { errorMessage } from '#shared/errors.ts';
import { AppUpdateStateType } from '#shared/updates/update-state.ts';
import { appUpdateStateAtom, pagesOf, updateNoticeStateAtom } from './update-state.ts';

type Tool = 'force' | 'auto' | 'notes';

const megabyte = 1024 * 1024;
const simulated = { version: '99.0.0', total: 80 * megabyte, bytesPerSecond: 2 * megabyte };
const ticksPerSecond = 2;

/** Tools for those who build the application. The texts of their messages are the same in every language. */
export default function UpdateTools() {
  const isDisabled = useAtomValue(appUpdateStateAtom)?.type === AppUpdateStateType.Disabled;
  // Only copies that run from their source code have no updates.
  return isDisabled && <Tools />;
}

function Tools() {
  const [version, setVersion] = useState('');
  const [running, setRunning] = useState<Tool>();
  const language = useAtomValue(languageAtom);
  const setNotice = useSetAtom(updateNoticeStateAtom);
  const simulateUpdateDownload = useSimulatedDownload();
  const wanted = version.trim();
  const run = (tool: Tool, work: () => Promise<void>) => () => {
    setRunning(tool);
    void work().finally(() => setRunning(undefined));
  };

  const loadDebugReleaseNotes = async (): Promise<void> => {
    const show = (shown: string, releaseNotes: { version: string; pages: string[] } | null) =>
      setNotice({ status: 'ready', version: shown, releaseNotes });
    try {
      const notes = await getDesktopApi().fetchReleaseNotesDebug?.(wanted || undefined);
      if (!notes) {
        show(wanted || '0.0.0', null);
        toast.info('No release notes data, showing AppUpdateNoticeBar');
        return;
      }
      const pages = pagesOf(notes, language);
      show(notes.version, pages.length > 0 ? { version: notes.version, pages } : null);
      if (pages.length === 0) toast.info('Release notes empty, showing AppUpdateNoticeBar');
      else toast.success(`Release notes loaded (v${notes.version}, ${pages.length} pages)`);
    } catch (error) {
      show(wanted || '0.0.0', null);
      toast.error(`Fetch failed: ${errorMessage(error)}`);
    }
  };

  const buttons: [Tool, () => Promise<void>][] = [
    ['force', () => runDebugUpdateCheck('force')],
    ['auto', () => runDebugUpdateCheck('auto')],
    ['notes', loadDebugReleaseNotes],
  ];
  return (
    <SettingsGroup title={t('debugUpdate.title')}>
      <div className="flex flex-col gap-3 px-4 py-3">
        <p className="text-small text-muted">{t('debugUpdate.text')}</p>
        <TextField
          label={t('debugUpdate.version')}
          value={version}
          onChange={({ target }) => setVersion(target.value)}
        />
        <div className="flex flex-wrap gap-2">
          {buttons.map(([tool, work]) => (
            <Button
              key={tool}
              disabled={running !== undefined}
              isBusy={running === tool}
              onClick={run(tool, work)}
            >
              {t(`debugUpdate.${tool}`)}
            </Button>
          ))}
          <Button onClick={() => simulateUpdateDownload(wanted || simulated.version)}>
            {t('debugUpdate.simulate')}
          </Button>
        </div>
      </div>
    </SettingsGroup>
  );
}

async function runDebugUpdateCheck(mode: 'force' | 'auto'): Promise<void> {
  const desktop = getDesktopApi();
  try {
    if (mode === 'force') {
      await desktop.runMenuStyleUpdateCheck?.();
      toast.success('Force update check requested');
      return;
    }
    const update = await desktop.checkForUpdates?.(false);
    if (update) {
      const description = `Remote version: ${update.version || 'unknown'}`;
      toast.success('Auto update check requested', { description });
    } else {
      toast.info('Auto update check skipped or no result', {
        description:
          'It may be blocked by login gate, dev mode, throttle, or no update (server-side gray control).',
      });
    }
  } catch (error) {
    toast.error(`Update check failed: ${errorMessage(error)}`);
  }
}

/** Returns a function that shows a download that does not happen. A second call begins anew. */
function useSimulatedDownload(): (version: string) => void {
  const setNotice = useSetAtom(updateNoticeStateAtom);
  const timer = useRef<number>(undefined);
  useEffect(() => () => clearTimeout(timer.current), []);
  return (version) => {
    clearTimeout(timer.current);
    getDesktopApi()
      .runMenuStyleUpdateCheck?.()
      .catch(() => {});
    toast.info(`Simulating download v${version}...`);
    const { total, bytesPerSecond: nominal } = simulated;
    const show = (transferred: number, bytesPerSecond: number): void => {
      const progress = Math.min((transferred / total) * 100, 100);
      setNotice({
        status: 'downloading',
        version,
        progress,
        bytesPerSecond,
        transferred: Math.min(transferred, total),
        total,
      });
      timer.current = window.setTimeout(
        () => (progress < 100 ? advance(transferred) : finish()),
        1000 / ticksPerSecond,
      );
    };
    const advance = (transferred: number): void =>
      show(transferred + nominal / ticksPerSecond, nominal + (Math.random() - 0.5) * megabyte);
    const finish = (): void => {
      setNotice({ status: 'ready', version, releaseNotes: null });
      toast.success(`Simulated download complete: v${version}`);
    };
    timer.current = window.setTimeout(() => show(0, nominal), 300);
  };
}
