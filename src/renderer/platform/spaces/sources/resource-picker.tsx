import { useInfiniteQuery, useMutation, useQueryClient } from '@tanstack/react-query';
import { FolderInput } from 'lucide-react';
import { useDeferredValue, useEffect, useRef, useState } from 'react';
import { Button } from '#renderer/platform/design/button.tsx';
import { SearchField } from '#renderer/platform/design/search-field.tsx';
import { toast } from '#renderer/platform/design/toast.tsx';
import { t } from '#renderer/platform/locale/t.ts';
import type { SpaceScope } from '#shared/spaces/scope.ts';
import { sourceConnectionKey } from './connection-notice.tsx';
import { mapSourceImportError } from './import-errors.ts';
import { type ChosenSource, importSelectedSources } from './import-selected.ts';
import { type PickerFolder, PickerShell } from './picker-shell.tsx';
import { toSourceResourceRow } from './resource-row.ts';
import { resolveSourceImportTokens, type SelectedSource } from './selection-tokens.ts';
import type { SpaceSource, SpaceSourceApi } from './source-records.ts';
import { CollaborationSpaceStatusListDialog } from './status-list-dialog.tsx';
import { TambloAccountLabel, TambloConnectorMarketButton } from './tamblo-account.tsx';

/** What the sources call their kinds of documents. */
const kindNames: Record<SpaceSource, Partial<Record<string, string>>> = {
  feishu: { docx: 'document', doc: 'document', wiki: 'document', bitable: 'sheet' },
  tamblo: { doc: 'document', velkra: 'sheet' },
};

interface ResourcePickerProps {
  api: SpaceSourceApi;
  scope: SpaceScope;
  sessionKey: string;
  spaceId: string;
  source: SpaceSource;
  connectionId: string;
  title: string;
  onImported: () => Promise<unknown>;
  onClose: () => void;
}

type Selection = SelectedSource & { title: string };
interface Outcome {
  id: string;
  title: string;
  status: string;
  description?: string;
}

/** Lists the documents of a connected source, and imports those that the user selects. */
export function SourceResourcePicker(props: ResourcePickerProps) {
  const { source, title, onClose } = props;
  const [folders, setFolders] = useState<readonly PickerFolder[]>([
    { id: undefined, label: t('spaces.sources.root') },
  ]);
  const [keyword, setKeyword] = useState('');
  const [selection, setSelection] = useState<readonly Selection[]>([]);
  const [outcomes, setOutcomes] = useState<readonly Outcome[]>();
  const parentId = folders.at(-1)?.id;
  const sought = useDeferredValue(keyword.trim());
  const lookup = sought ? { keyword: sought } : { parentId };
  const list = useCandidates(props, lookup);
  const selectedIds = selection.map(({ id }) => id);
  const rows = (list.data?.pages ?? [])
    .flatMap(({ items }) => items)
    .map((item) => toSourceResourceRow(item, { selectedIds, kindNames: kindNames[source] }));
  const runImport = useImport(props, setOutcomes);

  if (outcomes) {
    return (
      <CollaborationSpaceStatusListDialog
        title={t('spaces.sources.results')}
        rows={outcomes}
        onBack={() => setOutcomes(undefined)}
        onClose={onClose}
      />
    );
  }
  return (
    <PickerShell
      title={title}
      icon={FolderInput}
      folders={folders}
      onOpenFolder={(_folder, index) => {
        setKeyword('');
        setFolders(folders.slice(0, index + 1));
      }}
      toolbar={
        <>
          {source === 'tamblo' && <TambloAccount {...props} />}
          <SearchField label={t('spaces.sources.search')} value={keyword} onChange={setKeyword} />
          {list.hasNextPage && (
            <Button
              size="small"
              isBusy={list.isFetchingNextPage}
              onClick={() => void list.fetchNextPage()}
            >
              {t('spaces.sources.more')}
            </Button>
          )}
        </>
      }
      rows={rows}
      selectedIds={selectedIds}
      onSelect={({ id, title: name }, isSelected) =>
        setSelection((chosen) =>
          isSelected
            ? [...chosen, { id, title: name, draftLookup: lookup }]
            : chosen.filter((other) => other.id !== id),
        )
      }
      onOpenRow={({ id, title: label }) => {
        setKeyword('');
        setFolders([...folders, { id, label }]);
      }}
      isLoading={list.isPending}
      onRetry={list.isLoadingError ? () => void list.refetch() : undefined}
      confirm={{
        label: t('spaces.sources.import', { count: selection.length }),
        isDisabled: selection.length === 0,
        isBusy: runImport.isPending,
        onClick: () => runImport.mutate(selection),
      }}
      onClose={onClose}
    />
  );
}

type Lookup = Parameters<SpaceSourceApi['candidates']>[1];

/** Reads the documents of a folder, or those that match a keyword. */
function useCandidates(
  { api, scope, sessionKey, connectionId }: ResourcePickerProps,
  lookup: Lookup,
) {
  return useInfiniteQuery({
    queryKey: ['collaboration-space', 'source-candidates', sessionKey, connectionId, lookup],
    queryFn: ({ pageParam, signal }) => api.candidates(scope, lookup, pageParam, signal),
    initialPageParam: undefined as string | undefined,
    getNextPageParam: ({ next_cursor: next }) => next ?? undefined,
    gcTime: 0,
  });
}

function TambloAccount(props: ResourcePickerProps) {
  const { api, scope, sessionKey, spaceId, connectionId } = props;
  const queryClient = useQueryClient();
  return (
    <>
      <TambloAccountLabel
        hasCaption={false}
        {...{ api, scope, spaceId, connectionId, sessionKey }}
      />
      <TambloConnectorMarketButton
        api={api}
        scope={scope}
        onReturn={() => void queryClient.invalidateQueries({ queryKey: sourceConnectionKey })}
      />
    </>
  );
}

/** Imports a selection, whose tokens are read again first, because they expire while the user looks around. */
function useImport(
  { api, scope, spaceId, source, onImported }: ResourcePickerProps,
  onOutcomes: (outcomes: readonly Outcome[]) => void,
) {
  const closed = useRef<AbortController>(undefined);
  useEffect(() => {
    const current = new AbortController();
    closed.current = current;
    return () => current.abort();
  }, []);
  return useMutation({
    mutationFn: async (selection: readonly Selection[]) => {
      const { signal } = closed.current!;
      const lookUp = api.candidates.bind(undefined, scope);
      const { tokens, retryIds } = await resolveSourceImportTokens(selection, lookUp, signal);
      const chosen = selection.flatMap(({ id, title }): ChosenSource[] => {
        const token = tokens.get(id);
        return token === undefined ? [] : [{ id, title, token }];
      });
      const outcomes = selection
        .filter(({ id }) => !tokens.has(id))
        .map(({ id, title }) => ({
          id,
          title,
          status: t('spaces.sources.failed'),
          description: t(
            retryIds.includes(id) ? 'spaces.sources.tryLater' : 'spaceFeishu.importNotFound',
          ),
        }));
      const describe = mapSourceImportError(source === 'tamblo');
      let isRefused = false;
      if (chosen.length > 0) {
        await importSelectedSources(chosen, {
          api,
          source,
          target: { scope, spaceId },
          signal,
          showError: (message) => {
            isRefused = true;
            toast.error(t(message));
          },
          reload: onImported,
          onResult: ({ id, title }, result) =>
            outcomes.push({
              id,
              title,
              ...(result?.status === 'imported'
                ? { status: t('spaces.sources.imported'), description: '' }
                : {
                    status: t('spaces.sources.failed'),
                    description: t(describe(result?.code ?? '')),
                  }),
            }),
        });
      }
      if (!isRefused) onOutcomes(outcomes);
    },
  });
}
