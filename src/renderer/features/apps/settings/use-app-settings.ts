import { useQuery, useQueryClient } from '@tanstack/react-query';
import { useMemo, useState } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type { AppSetting, AppSettingValue } from '#shared/apps/settings.ts';
import { KeyedMutex } from '#shared/async/keyed-mutex.ts';
import type { SettingCommits } from './use-setting-commit.ts';

type Shown = Readonly<Record<string, { token: number; value: AppSettingValue }>>;

let lastToken = 0;

/** Loads the settings that an installed application declares. */
export function useAppSettings(appId: string) {
  const { appSettings } = useRpc();
  const queryClient = useQueryClient();
  const [shown, setShown] = useState<Shown>({});
  const options = appSettings.list.queryOptions({ appId });
  const { data = [], error, refetch } = useQuery(options);
  const commits = useMemo((): SettingCommits => {
    const queue = new KeyedMutex();
    const { queryKey } = appSettings.list.queryOptions({ appId });
    return {
      submit: (key, value) =>
        queue.run(key, async () => {
          const answer = await appSettings.change.mutate({ appId, key, value: toJson(value) });
          if (answer.accepted) {
            queryClient.setQueryData<AppSetting[]>(queryKey, (settings) =>
              settings?.map((setting) =>
                setting.field.key === key ? withValue(setting, value) : setting,
              ),
            );
          }
          return answer;
        }),
      setOptimisticValue(key, value) {
        lastToken += 1;
        const token = lastToken;
        setShown((now) => ({ ...now, [key]: { token, value } }));
        return token;
      },
      clearOptimisticValue: (key, token) =>
        setShown(({ [key]: current, ...others }) =>
          current && current.token !== token ? { ...others, [key]: current } : others,
        ),
    };
  }, [appId, appSettings, queryClient]);
  const settings = data.map((setting) => {
    const { [setting.field.key]: optimistic } = shown;
    return optimistic ? withValue(setting, optimistic.value) : setting;
  });
  return { settings, commits, error, refetch };
}

function withValue(setting: AppSetting, value: AppSettingValue): AppSetting {
  const { field } = setting;
  return field.type === 'password' ? { field, isSet: value !== '' } : { field, value };
}

function toJson(value: AppSettingValue) {
  return typeof value === 'object' ? [...value] : value;
}
