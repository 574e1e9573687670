import path from 'node:path';
import type { ApprovalDescription } from '#shared/chat-session/interactions.ts';
import { translate, type TextKey } from '#shared/locale/translate.ts';
import type { PolicyVerdict } from './policy/policy-rules.ts';
import type { ToolAction } from './tool-action.ts';

interface ApprovalFacts {
  action: ToolAction;
  input: Record<string, unknown>;
  /** What the helper works on that asks; undefined for the agent itself. */
  subAgentTask?: string;
  /** The rule that wants a person to look at it. */
  verdict?: Pick<PolicyVerdict, 'justification'>;
}

type Translator = (key: TextKey, values?: Record<string, string>) => string;

/** Says who wants what and why, and what a yes for the whole task covers. */
export function describeApproval(language: string, facts: ApprovalFacts): ApprovalDescription {
  const { action, input, subAgentTask, verdict } = facts;
  const t: Translator = (key, values) => translate(language, key, values);
  const description = describeAction(action, input, t);
  return {
    requester:
      subAgentTask === undefined
        ? t('permissions.agent')
        : t('permissions.subAgent', { task: showHidden(subAgentTask) }),
    ...description,
    subject: showHidden(description.subject),
    warning: verdict?.justification[language.startsWith('zh') ? 'zh-Hans' : 'en'],
  };
}

function describeAction(
  action: ToolAction,
  input: Record<string, unknown>,
  t: Translator,
): Omit<ApprovalDescription, 'requester'> {
  switch (action.kind) {
    case 'command':
      return {
        title: t('permissions.command'),
        subject: action.command,
        directory: action.directory,
        reason: typeof input.description === 'string' ? showHidden(input.description) : undefined,
        taskCoverage: t('permissions.commandCoverage'),
      };
    case 'file-change':
    case 'file-read': {
      const isRead = action.kind === 'file-read';
      const folder = path.dirname(action.path);
      return {
        title: t(isRead ? 'permissions.fileRead' : 'permissions.fileChange'),
        subject: action.path,
        taskCoverage: t(
          isRead ? 'permissions.fileReadCoverage' : 'permissions.fileChangeCoverage',
          { folder },
        ),
      };
    }
    case 'folder-search':
      return {
        title: t('permissions.folderSearch'),
        subject: action.path,
        taskCoverage: t('permissions.folderSearchCoverage'),
      };
    case 'deletion':
      return { title: t('permissions.deletion'), subject: action.paths.join('\n') };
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

/** For what is not told better by whoever wants it confirmed. */
export function describeConfirmation(
  language: string,
  { toolName, input }: { toolName: string; input: Record<string, unknown> },
): ApprovalDescription {
  return {
    requester: translate(language, 'permissions.agent'),
    title: translate(language, 'permissions.tool', { tool: toolName }),
    subject: showHidden(describeInput(input)),
  };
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
function showHidden(text: string): string {
  return text.replaceAll(
    /[\p{Cc}\u00ad\u061c\u200b\u200e\u200f\u2028-\u202e\u2060-\u2069\ufeff]/gu,
    (character) =>
      character === '\n' || character === '\t'
        ? character
        : `\\u{${character.codePointAt(0)?.toString(16)}}`,
  );
}
