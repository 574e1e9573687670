import { atom, getDefaultStore } from 'jotai';
import { getDesktopApi } from '#renderer/platform/desktop/desktop-api.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { ReleaseNotes } from '#shared/updates/update-query.ts';
import { type AppUpdateState, AppUpdateStateType } from '#shared/updates/update-state.ts';

/** What the notice in the sidebar shows. */
export type UpdateNoticeState =
  | {
      status: 'downloading';
      version: string;
      /** From 0 to 100. */
      progress: number;
      bytesPerSecond: number;
      transferred: number;
      total: number;
    }
  | { status: 'ready'; version: string; releaseNotes: { version: string; pages: string[] } | null };

/** Is undefined until the main process has answered. */
export const appUpdateStateAtom = atom<AppUpdateState | undefined>(undefined);
export const updateNoticeStateAtom = atom<UpdateNoticeState | null>(null);
/** The update that waits for the user to load it, because it comes as an installer. */
export const offeredUpdateAtom = atom((get) => {
  const state = get(appUpdateStateAtom);
  if (state?.type !== AppUpdateStateType.AvailableForDownload) return undefined;
  return state.update.showTips === false ? undefined : state.update;
});

/** Follows the updater's state in this window. */
export function followUpdates(): Dispose {
  const store = getDefaultStore();
  const show = (state: AppUpdateState): void => {
    store.set(appUpdateStateAtom, state);
    const current = store.get(updateNoticeStateAtom);
    const next = toNotice(state, current);
    store.set(updateNoticeStateAtom, next);
    if (next?.status === 'ready' && next !== current) void addReleaseNotes(next);
  };
  const desktop = getDesktopApi();
  // The updater starts after the window and then announces its state by itself.
  desktop.getUpdateServiceState?.().then(show, () => {});
  return desktop.onUpdateStateChanged?.(show) ?? (() => {});
}

/** Returns the notes in the user's language, else the English ones. */
export function pagesOf(notes: ReleaseNotes, language: string): string[] {
  const own = language.startsWith('zh') ? notes.config.zh?.pages : undefined;
  return own?.length ? own : (notes.config.en?.pages ?? []);
}

function toNotice(
  state: AppUpdateState,
  current: UpdateNoticeState | null,
): UpdateNoticeState | null {
  if (state.type === AppUpdateStateType.Ready) {
    const { version, showTips = true } = state.update;
    if (!showTips) return null;
    const isShown = current?.status === 'ready' && current.version === version;
    return isShown ? current : { status: 'ready', version, releaseNotes: null };
  }
  if (state.type === AppUpdateStateType.Downloading && !state.update.silent) {
    const { percent = 0, bytesPerSecond = 0, transferred = 0, total = 0 } = state.progress ?? {};
    const { version } = state.update;
    return {
      status: 'downloading',
      version,
      progress: percent,
      bytesPerSecond,
      transferred,
      total,
    };
  }
  // A check says nothing about an update that is ready.
  return state.type === AppUpdateStateType.CheckingForUpdates ? current : null;
}

async function addReleaseNotes(notice: UpdateNoticeState): Promise<void> {
  const notes = await getDesktopApi()
    .fetchReleaseNotesDebug?.(notice.version)
    .catch(() => null);
  const store = getDefaultStore();
  if (!notes || store.get(updateNoticeStateAtom) !== notice) return;
  const pages = pagesOf(notes, document.documentElement.lang);
  if (pages.length === 0) return;
  const releaseNotes = { version: notes.version, pages };
  store.set(updateNoticeStateAtom, { status: 'ready', version: notice.version, releaseNotes });
}
