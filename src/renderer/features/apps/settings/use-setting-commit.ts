import { useRef, useState } from 'react';
import { t } from '#renderer/platform/locale/t.ts';
import type { AppSettingAnswer, AppSettingValue } from '#shared/apps/settings.ts';

/** Stores changed settings, and shows each change until the answer is there. */
export interface SettingCommits {
  /** Changes of the same setting are stored in their order. */
  submit: (key: string, value: AppSettingValue) => Promise<AppSettingAnswer>;
  /** Returns a token with which only this value is withdrawn. */
  setOptimisticValue: (key: string, value: AppSettingValue) => number;
  clearOptimisticValue: (key: string, token: number) => void;
}

interface SettingCommit {
  /** Returns whether the value was accepted. */
  commit: (value: AppSettingValue) => Promise<boolean>;
  error: string | undefined;
  isPending: boolean;
}

export function useSettingCommit(key: string, commits: SettingCommits): SettingCommit {
  const latest = useRef(0);
  const [error, setError] = useState<string>();
  const [isPending, setIsPending] = useState(false);
  const commit = async (value: AppSettingValue): Promise<boolean> => {
    latest.current += 1;
    const { current } = latest;
    const token = commits.setOptimisticValue(key, value);
    setError(undefined);
    setIsPending(true);
    const answer = await commits
      .submit(key, value)
      .catch((): AppSettingAnswer => ({ accepted: false }));
    commits.clearOptimisticValue(key, token);
    // The newer change decides what is shown.
    if (current !== latest.current) return answer.accepted;
    setIsPending(false);
    if (!answer.accepted) setError(answer.error ?? t('applicationSettings.updateFailed'));
    return answer.accepted;
  };
  return { commit, error, isPending };
}
