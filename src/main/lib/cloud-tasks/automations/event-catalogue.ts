import * as z from 'zod';
import {
  type AutomationEvents,
  type Filter,
  TAMBLO_SELF_VALUE,
} from '#main/lib/scheduled-tasks/tool/automation-input.ts';

/** The approvals of the business process system. */
export const BPMS_PROVIDER_ID = 'bpms';
/** The workplace messenger. */
export const TAMBLO_PROVIDER_ID = 'tamblo';

const approvalPrefix = 'user_oa_approval_';
const messagePrefix = 'user_im_';

export const AUTOMATION_FILTER_LIMITS = { groups: 10, andChildren: 20, orChildren: 20 } as const;

/** How deep the filter of an approval may be nested below its root. */
export const maxApprovalFilterDepth = 3;

export const catalogueEntrySchema = z.object({
  provider: z.string().min(1),
  /** The event type. */
  key: z.string().min(1),
  /** What a trigger of the event has to name. */
  target: z.string().min(1),
  description: z.string().optional(),
  /** Maps field names to their types. */
  fields: z.record(z.string(), z.string()),
});
export type CatalogueEntry = z.infer<typeof catalogueEntrySchema>;

/** The fields by which a rule can select approvals. */
const approvalFields = [
  'body.processCode',
  'body.originatorUserId',
  'body.title',
  'body.result',
  'body.createTime',
  'body.finishTime',
];

const approvalEvents = new Set(
  ['created', 'pending', 'finished', 'terminated'].map((event) => approvalPrefix + event),
);

const messageTargets = new Map([
  ['user_im_message_receive', 'none'],
  ['user_im_group_message_receive', 'group'],
  ['user_im_person_message_receive', 'person'],
  ['user_im_message_read', 'none'],
  ['user_im_message_recall', 'none'],
]);

const senderFields = new Map([
  ['user_im_message_receive', 'body.senderOpenTambloId'],
  ['user_im_group_message_receive', 'body.senderOpenTambloId'],
  ['user_im_message_read', 'body.readerOpenTambloId'],
  ['user_im_message_recall', 'body.recallerOpenTambloId'],
]);

const identityFields = {
  [approvalPrefix]: {
    'body.originatorUserId': 'user',
    'body.processCode': 'approval_template',
  },
  [messagePrefix]: {
    'body.openConversationId': 'group',
    'body.senderOpenTambloId': 'user',
    'body.readerOpenTambloId': 'user',
    'body.recallerOpenTambloId': 'user',
  },
} as const satisfies Record<string, Record<string, 'user' | 'approval_template' | 'group'>>;

export function isApprovalEvent(eventType: string): boolean {
  return eventType.startsWith(approvalPrefix);
}

export function maxConditions(eventType: string): number {
  return isApprovalEvent(eventType) ? 20 : 50;
}

/** Returns what the values of a field name, if they are people, templates or groups. Those have labels. */
export function identityFilterKind(
  eventType: string,
  field: string,
): 'user' | 'approval_template' | 'group' | undefined {
  for (const [prefix, fields] of Object.entries(identityFields))
    if (eventType.startsWith(prefix) && Object.hasOwn(fields, field))
      return fields[field as keyof typeof fields];
  return undefined;
}

/** What the tool that edits automations has to know about events. */
export const automationEvents: AutomationEvents = {
  getIdentityFieldKind: identityFilterKind,
  getDefaultMessageFilter(eventType): Filter | undefined {
    const field = senderFields.get(eventType);
    const ownMessages = { operator: 'not_in', value: [TAMBLO_SELF_VALUE] };
    return field === undefined
      ? undefined
      : { combinator: 'and', rules: [{ field, ...ownMessages }] };
  },
};

/** Returns the entry as this application offers it, or undefined. Only the vendor's own staff have approvals. */
export function selectCatalogueEntry(
  entry: CatalogueEntry,
  isStaff: boolean,
): CatalogueEntry | undefined {
  const { provider, key, target, fields } = entry;
  if (provider === TAMBLO_PROVIDER_ID)
    return messageTargets.get(key) === target ? entry : undefined;
  const isOffered =
    provider === BPMS_PROVIDER_ID && isStaff && approvalEvents.has(key) && target === 'none';
  if (!isOffered) return undefined;
  const filterable = Object.entries(fields).filter(([field]) => approvalFields.includes(field));
  return { ...entry, fields: Object.fromEntries(filterable) };
}
