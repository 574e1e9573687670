import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { translate, type TextKey } from '#shared/locale/translate.ts';
import type { PolicyVerdict } from './policy/policy-rules.ts';
import { nameFile, nameFolder } from './place-names.ts';
import type { ToolAction } from './tool-action.ts';

const hidden = /[\p{Cc}\u00ad\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u2069\ufeff]/gu;

export interface ApprovalFacts {
  action: ToolAction;
  input: Record<string, unknown>;
  taskDirectory: string;
  /** What the helper works on that asks; undefined for the agent itself. */
  subAgentTask?: string;
  /** The rule that wants a person to look at it. */
  verdict?: Pick<PolicyVerdict, 'justification'>;
  /** How often it was done in a row, when that is too often; otherwise 0. */
  repetitions?: number;
}

type Translator = (key: TextKey, values?: Record<string, string>) => string;

/** Says who wants what and why, and what a yes for the whole task covers. */
export function describeApproval(language: string, facts: ApprovalFacts): ApprovalDescription {
  const { subAgentTask, verdict, repetitions = 0 } = facts;
  const t: Translator = (key, values) => translate(language, key, values);
  return showHidden({
    requester:
      subAgentTask === undefined ? undefined : t('permissions.subAgent', { task: subAgentTask }),
    warning:
      repetitions > 0
        ? t('permissions.repeatedCall', { count: String(repetitions) })
        : verdict?.justification[language.startsWith('zh') ? 'zh-Hans' : 'en'],
    ...describeAction(facts, t),
  });
}

function describeAction(
  { action, input, taskDirectory }: ApprovalFacts,
  t: Translator,
): Omit<ApprovalDescription, 'requester'> {
  switch (action.kind) {
    case 'command':
      return {
        title: t('permissions.command'),
        subject: action.command,
        directory: nameFolder(action.directory, taskDirectory),
        reason: typeof input.description === 'string' ? input.description : undefined,
        taskCoverage: t('permissions.commandCoverage'),
      };
    case 'file-change':
    case 'file-read': {
      const isRead = action.kind === 'file-read';
      const isInTask = action.folder === taskDirectory;
      const place = isInTask ? t('permissions.taskFolder') : nameFile(action.folder, taskDirectory);
      return {
        title: t(
          isRead
            ? 'permissions.fileRead'
            : 'old_string' in input
              ? 'permissions.fileEdit'
              : 'permissions.fileChange',
        ),
        subject: nameFile(action.path, taskDirectory),
        directory: isInTask ? nameFolder(taskDirectory, taskDirectory) : undefined,
        taskCoverage: t(
          isRead ? 'permissions.fileReadCoverage' : 'permissions.fileChangeCoverage',
          { folder: place },
        ),
      };
    }
    case 'folder-search':
      return {
        title: t('permissions.folderSearch'),
        subject: nameFile(action.path, taskDirectory),
        taskCoverage: t('permissions.folderSearchCoverage'),
      };
    case 'deletion':
      return {
        title: t('permissions.deletion'),
        subject: action.paths.map((file) => nameFile(file, taskDirectory)).join('\n'),
        directory: nameFolder(taskDirectory, taskDirectory),
      };
    case 'web-page':
      return {
        title: t('permissions.webPage'),
        subject: action.url,
        taskCoverage: t('permissions.webPageCoverage', { site: new URL(action.url).host }),
      };
    case 'tool': {
      const { name: tool, connector } = action;
      return {
        title:
          connector === undefined
            ? t('permissions.tool', { tool })
            : t('permissions.connectorTool', { tool, connector }),
        subject: describeInput(input),
        taskCoverage: t('permissions.toolCoverage'),
      };
    }
  }
}

function describeInput(input: Record<string, unknown>): string {
  return Object.entries(input)
    .map(([name, value]) => {
      const text = typeof value === 'string' ? value : JSON.stringify(value, null, 2);
      return `${name}: ${text}`;
    })
    .join('\n');
}

/** Characters that nobody sees can make a text look like another one, so they are written out. */
export function showHidden(description: ApprovalDescription): ApprovalDescription {
  const shown = Object.entries(description).map(([name, text]) => [
    name,
    text?.replaceAll(hidden, (character: string) =>
      character === '\n' || character === '\t'
        ? character
        : `\\u{${character.codePointAt(0)?.toString(16)}}`,
    ),
  ]);
  return Object.fromEntries(shown);
}
