import { homedir } from 'node:os';
import { isPathInside } from '#platform/system/path-inside.ts';
import type { TurnPolicy } from '#shared/chat-session/turn-policy.ts';
import type { Translator } from '#shared/locale/translate.ts';
import { describeCoveredFolder } from './approval-description.ts';
import { describeSimilarCommands } from './similar-commands.ts';
import type { ToolAction } from './tool-action.ts';
import { sendsData } from './web-form.ts';

/** What the user allows with "Approve for this task". */
export interface TaskCoverage {
  /** Is the same for all calls that one approval covers. */
  key: string;
  /** Says so to the user. `until` names the end of the approval. */
  describe: (t: Translator, until: string) => string;
}

/** What such a call makes or changes can itself be called "list". */
const changingVerb =
  '(?:add|assign|change|copy|create|edit|import|make|mark|move|new|patch|put|rename|run|save|set|start|stop|write)';
/** Matches a call such as 'mail' 'messages-list' '--new'. What stands behind an option can be a text for somebody. */
const readingCall = new RegExp(
  String.raw`^(?:'(?!(?:[\w-]+-)?${changingVerb}\b)[a-z][\w-]*' )*'(?:[\w-]+-)?(?:find|get|list|query|read|search|show)\b`,
);

/** Returns undefined if each call needs its own approval, as everything does that sends, shares, pays or deletes. */
export function coverageOf(action: ToolAction, taskFolder: string): TaskCoverage | undefined {
  const key = (...words: string[]): string => JSON.stringify([action.kind, ...words]);
  const describeIn =
    (name: 'documentCoverage' | 'fileChangeCoverage' | 'fileReadCoverage', folder: string) =>
    (t: Translator, until: string): string =>
      t(`permissions.${name}`, { until, folder: describeCoveredFolder(folder, taskFolder, t) });
  switch (action.kind) {
    case 'command': {
      const { documents, command, directory, environment, namedFiles } = action;
      const [document] = documents;
      if (document) {
        const { folder } = document;
        if (documents.some(({ original }) => original !== undefined)) return undefined;
        return { key: key('documents', folder), describe: describeIn('documentCoverage', folder) };
      }
      if (environment === 'local' && action.usesReplacedPrograms) return undefined;
      // Without a sandbox, a search of the home folder also finds its keys.
      const containsHome = (place: string): boolean => isPathInside(place, homedir());
      if (environment === 'local' && [directory, ...namedFiles].some(containsHome))
        return undefined;
      return coverCommand(describeSimilarCommands(command, environment), (common) =>
        key(common, directory, environment),
      );
    }
    case 'file-change':
    case 'file-read': {
      const { folder, isHidden } = action;
      const name = action.kind === 'file-change' ? 'fileChangeCoverage' : 'fileReadCoverage';
      return isHidden ? undefined : { key: key(folder), describe: describeIn(name, folder) };
    }
    case 'folder-search':
      return {
        key: key(action.path),
        describe: (t, until) => t('permissions.folderSearchCoverage', { until }),
      };
    case 'web-page': {
      if (sendsData(action.url)) return undefined;
      const site = new URL(action.url).host;
      return {
        key: key(site),
        describe: (t, until) => t('permissions.webPageCoverage', { until, site }),
      };
    }
    case 'tool':
      if (action.commandLine !== undefined) {
        const { commandLine, toolName } = action;
        const similar = readingCall.test(commandLine)
          ? describeSimilarCommands(commandLine, 'sandbox')
          : undefined;
        return coverCommand(similar, (common) => key(toolName, common));
      }
      if (!action.isRepeatable) return undefined;
      return {
        key: key(action.toolName),
        describe: (t, until) => t('permissions.toolCoverage', { until }),
      };
    case 'deletion':
      return undefined;
  }
}

function coverCommand(
  similar: ReturnType<typeof describeSimilarCommands>,
  toKey: (common: string) => string,
): TaskCoverage | undefined {
  if (!similar) return undefined;
  const name = similar.isExact ? 'commandCoverage' : 'similarCommandCoverage';
  return {
    key: toKey(similar.common),
    describe: (t, until) => t(`permissions.${name}`, { until }),
  };
}

/** Returns whether an action is kept in the task's folder, by the sandbox or because it concerns only files there. */
export function isConfined(
  action: ToolAction,
  taskFolder: string,
  { executionEnvironment }: Pick<TurnPolicy, 'executionEnvironment'>,
): boolean {
  const isSandboxed = executionEnvironment === 'sandbox';
  switch (action.kind) {
    case 'command':
      return action.documents.length > 0
        ? action.documents.every(({ original }) => original === undefined)
        : isSandboxed;
    case 'web-page':
      return isSandboxed && !sendsData(action.url);
    case 'file-change':
    case 'file-read':
      return !action.isHidden && action.folder === taskFolder;
    case 'folder-search':
      return action.path === taskFolder;
    case 'tool':
    case 'deletion':
      return false;
  }
}
