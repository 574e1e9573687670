import type { SpaceScope } from '#shared/spaces/scope.ts';
import type { LabelKey } from '#shared/locale/page-texts.ts';
import { mapSourceImportError } from './import-errors.ts';
import {
  SourceImportError,
  type SourceImportResult,
  type SpaceSource,
  type SpaceSourceApi,
} from './source-records.ts';

export interface ChosenSource {
  id: string;
  title: string;
  token: string;
}

interface ImportOptions {
  api: Pick<SpaceSourceApi, 'importSources'>;
  source: SpaceSource;
  /** The space that takes the resources, for the account that has opened the picker. */
  target?: { scope: SpaceScope; spaceId: string };
  /** Aborted when the picker closes. */
  signal?: AbortSignal;
  showError: (message: LabelKey) => void;
  /** Has the view show what is new in the space. */
  reload: () => Promise<unknown>;
  /** Receives each chosen resource with its result, or without one if nobody knows how it went. */
  onResult: (item: ChosenSource, result: SourceImportResult | undefined) => void;
}

/** Imports the chosen resources in one call, and reports how each of them has fared. */
export async function importSelectedSources(
  chosen: readonly ChosenSource[],
  { api, source, target, signal, showError, reload, onResult }: ImportOptions,
): Promise<void> {
  if (!signal || !target) throw new Error('Resource import scope is unavailable');
  const { scope, spaceId } = target;
  let results: ReadonlyMap<string, SourceImportResult> = new Map();
  try {
    const tokens = chosen.map(({ token }) => token);
    results = await api.importSources(scope, spaceId, tokens, signal);
  } catch (error) {
    signal.throwIfAborted();
    if (error instanceof SourceImportError) {
      showError(mapSourceImportError(source === 'tamblo')(error.code));
      return;
    }
  }
  // The import itself has ended, so a list that cannot be read again changes nothing.
  await reload().catch(() => {});
  signal.throwIfAborted();
  for (const item of chosen) onResult(item, results.get(item.token));
}
