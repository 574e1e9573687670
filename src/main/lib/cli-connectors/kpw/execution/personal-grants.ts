import { t } from '#main/lib/desktop/language.ts';
import type { HostToolCall } from '#main/lib/host-tools/registry/host-tool-call.ts';
import { createCategoryLogger } from '#main/lib/logging/logger.ts';
import { runtimeInteractionCoordinator } from '#main/lib/permissions/interactions/interaction-coordinator.ts';
import { showLine } from '#shared/chat-session/show-approval.ts';
import { cutText } from '#shared/cut-text.ts';
import { isRecord } from '#shared/json.ts';
import { findJsonObject, redactSensitiveText } from './kpw-output.ts';

/** How long a permission holds, in the order in which the choices are offered. */
const grantTypes = ['once', 'session', 'permanent'] as const;
export type GrantType = (typeof grantTypes)[number];

/** A permission that a command needs and the user has not given to the tool. */
export interface PatRequest {
  scope: string;
  riskTier: 'low' | 'medium' | 'high' | 'unknown';
  authRequestId?: string;
  productName?: string;
  displayName?: string;
  grantOptions?: string[];
}

interface PatOption {
  label: string;
  approved: boolean;
  updatedInput?: { grantType: GrantType };
}

const log = createCategoryLogger('CliConnectors');
const reportMarker = '未知授权状态:';

/** Finds the report of a missing permission in a command's error output. */
export function parsePatStderr(stderr: string): PatRequest | null {
  const output = stderr.trim();
  if (!output) return null;
  const [, afterMarker = ''] = output.split(reportMarker);
  for (const text of [output, afterMarker]) {
    const report = findJsonObject(text);
    const request = report && extractPatError(report);
    if (request) return request;
  }
  if (output.includes(reportMarker)) {
    const report = cutText(redactSensitiveText(output), 500);
    log.warn('Failed to parse PAT stderr', { report });
  }
  return null;
}

function extractPatError({ data, code }: Record<string, unknown>): PatRequest | null {
  const fields = isRecord(data) ? data : {};
  const [first] = Array.isArray(fields.requiredScopes) ? (fields.requiredScopes as unknown[]) : [];
  if (!isRecord(first) || typeof first.scope !== 'string') return null;
  const { scope, productName, displayName } = first;
  const { authRequestId, grantOptions } = fields;
  return {
    scope,
    riskTier: readRiskTier(code),
    authRequestId: toText(authRequestId),
    productName: toText(productName),
    displayName: toText(displayName),
    grantOptions: Array.isArray(grantOptions)
      ? grantOptions.filter((option) => typeof option === 'string')
      : undefined,
  };
}

/** The code of the report is like "PAT_HIGH_RISK_NO_PERMISSION". */
function readRiskTier(code: unknown): PatRequest['riskTier'] {
  const [tier] = /low|medium|high/.exec(String(code).toLowerCase()) ?? [];
  return (tier as 'low' | 'medium' | 'high' | undefined) ?? 'unknown';
}

/** Returns the choices of the user. The last one refuses. */
export function buildPatRcOptions(grantOptions: readonly string[] = ['once']): PatOption[] {
  return [
    ...grantTypes
      .filter((grantType) => grantOptions.includes(grantType))
      .map((grantType) => ({
        label: t(`kpw.pat.grant.${grantType}`),
        approved: true,
        updatedInput: { grantType },
      })),
    { label: t('kpw.pat.cancel'), approved: false },
  ];
}

const maxCommandLength = 300;

/** Asks the user for the permission. Returns undefined if they refuse, or if nobody can answer. */
export async function askForGrant(
  request: PatRequest,
  command: string,
  { subChatId, approvals, signal }: Pick<HostToolCall, 'subChatId' | 'approvals' | 'signal'>,
): Promise<GrantType | undefined> {
  const { scope, displayName, productName, grantOptions } = request;
  const options = buildPatRcOptions(grantOptions);
  const permission = [productName, displayName ?? scope].filter(Boolean).join(': ');
  const question = [t('kpw.pat.question', { permission })];
  // A part of a command could pass for the whole.
  if (command.length <= maxCommandLength && redactSensitiveText(command) === command) {
    question.push(t('kpw.pat.command', { command: showLine(command) }));
  }
  const { approved, updatedInput, decisionSurface, resolutionSource } =
    await runtimeInteractionCoordinator.ask(
      {
        kind: 'question',
        subChatId,
        toolName: 'kpw_bash',
        toolInput: {},
        approvals,
        questions: [
          {
            questionId: `kpw:${scope}`,
            responseKey: 'grant',
            header: t('kpw.pat.title'),
            question: question.join(' '),
            options: options.map(({ label }) => ({ label, description: '' })),
            multiSelect: false,
          },
        ],
      },
      signal,
    );
  const answers = isRecord(updatedInput?.answers) ? updatedInput.answers : {};
  const chosen = [answers.grant].flat();
  // An agent may answer questions of the tasks that it has started, but the account is the user's.
  const isUsers = approved && decisionSurface !== 'agent' && resolutionSource !== 'system';
  const option = options.find(({ label }) => chosen.length === 1 && chosen[0] === label);
  const grantType = isUsers ? option?.updatedInput?.grantType : undefined;
  log.info('Asked for a permission of the KPW account', { scope, grantType });
  return grantType;
}

function toText(value: unknown): string | undefined {
  return typeof value === 'string' && value ? value : undefined;
}
