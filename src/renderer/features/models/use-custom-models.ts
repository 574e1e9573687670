import { useMutation, useQuery, useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef } from 'react';
import { useRpc } from '#renderer/platform/identity/page-context.ts';
import type {
  CustomModelInput,
  CustomModelServer,
  LocalModelServer,
} from '#shared/models/custom-models.ts';

/** These mutations carry the API key, so it must leave the cache together with the dialog. */
const withApiKey = { gcTime: 0, meta: { showsFailure: true } };

/** Returns the mutation that tries and saves a model. Unmounting cancels it, so "Cancel" saves nothing. */
export function useSaveModel() {
  const { customModels } = useRpc();
  const reload = useReloadModels();
  const running = useRef<AbortController>(undefined);
  useEffect(() => () => running.current?.abort(), []);
  return useMutation({
    ...withApiKey,
    mutationFn: (input: CustomModelInput) => {
      running.current = new AbortController();
      return customModels.save.mutate(input, { signal: running.current.signal });
    },
    onSuccess: reload,
  });
}

export function useServerModels() {
  const { customModels } = useRpc();
  return useMutation({
    ...withApiKey,
    mutationFn: (server: CustomModelServer) => customModels.listServerModels.mutate(server),
  });
}

/** Returns the model servers on this computer. It looks for them only while the component is mounted. */
export function useLocalServers(isEnabled: boolean): LocalModelServer[] {
  const { customModels } = useRpc();
  const search = customModels.findLocalServers.queryOptions();
  return useQuery({ ...search, enabled: isEnabled, gcTime: 0 }).data ?? [];
}

/** Returns the keys of the models that tasks in the background may use, or null where there are no such tasks. */
export function useBackgroundModels(): string[] | null {
  const { customModels } = useRpc();
  return useQuery(customModels.listForBackgroundTasks.queryOptions()).data ?? null;
}

export function useSetBackgroundModel() {
  const { customModels } = useRpc();
  const queryClient = useQueryClient();
  return useMutation({
    ...customModels.setForBackgroundTasks.mutationOptions(),
    onSettled: () =>
      queryClient.invalidateQueries(customModels.listForBackgroundTasks.queryFilter()),
  });
}

export function useDeleteModel() {
  const { customModels } = useRpc();
  return useMutation({ ...customModels.delete.mutationOptions(), onSuccess: useReloadModels() });
}

function useReloadModels(): () => Promise<unknown> {
  const { agent, customModels, engines, settings } = useRpc();
  const queryClient = useQueryClient();
  const queries = [
    customModels.list,
    agent.listModels,
    engines.getOverview,
    settings.getModelPreference,
  ];
  return () =>
    Promise.all(queries.map((query) => queryClient.invalidateQueries(query.queryFilter())));
}
