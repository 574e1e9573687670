import { atom, useAtom } from 'jotai';
import { useEffect, useEffectEvent } from 'react';

interface WorkbenchEntry {
  enabled: boolean;
  /** "discovered" for a package in the user's own folders. */
  source: string;
  manifest: { id: string };
}

interface WorkbenchChoice {
  registry: readonly WorkbenchEntry[];
  /** What the page was opened with. */
  requestedId?: string;
  hasUserSelection?: boolean;
  selectedId?: string;
  /** The package that comes with the chosen kind of work, if the user may use it. */
  defaultId?: string;
}

/** Returns the id of the workbench package that a new task works with. */
export function resolveActiveVadavor({
  registry,
  requestedId,
  hasUserSelection = false,
  selectedId,
  defaultId,
}: WorkbenchChoice): string | undefined {
  const wantedId = hasUserSelection ? selectedId : requestedId;
  const wanted = registry.find(({ enabled, manifest }) => enabled && manifest.id === wantedId);
  const isUsable = wanted && (hasUserSelection || wanted.source === 'discovered');
  return isUsable ? wanted.manifest.id : defaultId;
}

/** What a page gives to the composer of a new task. */
export interface TaskLaunch {
  launchId: string;
  initialPrompt?: string;
  initialRecommendation?: {
    /** The composer that it was made for. */
    ownerKey: string;
    prompt: string;
    preset?: unknown;
    failed?: boolean;
  };
}

export const taskLaunchAtom = atom<TaskLaunch | undefined>(undefined);

interface FillOptions {
  ownerKey: string | undefined;
  /** Whether the composer can be filled now. */
  ready: boolean;
  /** Returns whether the composer has taken the recommendation. */
  fill: (recommendation: { prompt: string; preset?: unknown }) => Promise<boolean>;
}

/** Fills the composer with the recommendation that the task was launched with. After a failure, the user decides. */
export function useInitialRecommendationFill({ ownerKey, ready, fill }: FillOptions) {
  const [launch, setLaunch] = useAtom(taskLaunchAtom);
  const { initialPrompt, initialRecommendation: recommendation } = launch ?? {};
  const consume = (): void => setLaunch((now) => (now === launch ? undefined : now));
  const setFailed = (failed: boolean): void => {
    if (!launch || !recommendation) return;
    const next = { ...launch, initialRecommendation: { ...recommendation, failed } };
    setLaunch((now) => (now === launch ? next : now));
  };
  const start = useEffectEvent(async (isCurrent: () => boolean) => {
    if (!recommendation || !ownerKey) return;
    if (recommendation.ownerKey !== ownerKey) return consume();
    if (!ready || initialPrompt !== undefined || recommendation.failed) return;
    const { prompt, preset } = recommendation;
    const isFilled = await fill({ prompt, preset }).catch(() => false);
    if (!isCurrent()) return;
    if (isFilled) consume();
    else setFailed(true);
  });
  useEffect(() => {
    let isCurrent = true;
    void start(() => isCurrent);
    return () => void (isCurrent = false);
  }, [launch, ownerKey, ready]);
  const failed = recommendation?.failed ?? false;
  return {
    pending: recommendation !== undefined && !failed,
    failed,
    retry: () => setFailed(false),
    cancel: consume,
  };
}
