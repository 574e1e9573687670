import { t } from '#main/lib/desktop/language.ts';
import type { PermissionAction } from '#shared/im-channels/channels.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import type { TambloRequest } from '../api/requests.ts';
import type { PermissionCard } from '../../framework/plugins/channel-plugin.ts';
import type { PermissionPresentation } from '../../framework/plugins/reply-records.ts';
import { type CardOptions, deliverCard, updateCard } from './card-requests.ts';

/** A permission card, with what its later update needs. */
export interface TambloPermissionCard extends PermissionCard {
  accessToken: string;
  request: TambloRequest;
}

interface PermissionCardOptions extends CardOptions {
  question: PermissionPresentation;
}

/** The template with a question and up to three buttons that the platform offers to every application. */
const permissionTemplateId = 'StandardApprovalCard.schema';

const outcomeTexts = {
  allow: 'channels.tamblo.permission.allowed',
  deny: 'channels.tamblo.permission.denied',
  stop: 'channels.tamblo.permission.stopped',
  expired: 'channels.tamblo.permission.expired',
} as const;

/** Asks in the conversation whether a tool may run. Returns undefined if the platform refuses the card. */
export async function createPermissionCard({
  question: { requestId, title, subject, notes },
  ...options
}: PermissionCardOptions): Promise<TambloPermissionCard | undefined> {
  const { accessToken, request } = options;
  const outTrackId = await deliverCard(options, permissionTemplateId, {
    requestId,
    title,
    detail: `${notes}\n\n${subject}`.trim(),
    status: 'waiting',
    allow: t('channels.permission.actionAllow'),
    deny: t('channels.permission.actionDeny'),
    stop: t('channels.permission.actionStop'),
  });
  return outTrackId ? { outTrackId, accessToken, request } : undefined;
}

/** Replaces the buttons of a permission card by the outcome. */
export async function updatePermissionCard({
  action,
  ...card
}: {
  outTrackId: string;
  accessToken: string;
  action: PermissionAction | 'expired';
  log: CategoryLogger;
  request: TambloRequest;
}): Promise<boolean> {
  return updateCard(card, { status: action, statusText: t(outcomeTexts[action]) });
}
