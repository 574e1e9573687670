import { errorMessage } from '#shared/errors.ts';
import { isRecord } from '#shared/json.ts';

const fields = [
  'code',
  'status',
  'statusCode',
  'statusMessage',
  'retryAfter',
  'errno',
  'syscall',
  'hostname',
  'type',
  'statusText',
  'body',
];
const metadataLists = [
  ['messages', 'slack message'],
  ['warnings', 'slack warning'],
] as const;

/** Describes a failure of Slack's client for a log entry, with what Slack said about it. */
export function collectSlackErrorDetails(error: unknown): string[] {
  if (!error) return [];
  if (typeof error === 'string') return [error];
  if (!isRecord(error)) return [JSON.stringify(error)];
  const details = [
    ...describeException(error),
    ...fields.flatMap((field) => describeField(field, error[field])),
    ...describeData(error.data),
    ...describeResponse(error.response),
  ];
  if (details.length > 0) return details;
  const json = JSON.stringify(error);
  return json === '{}' ? [] : [json];
}

/** Returns Slack's own error code, such as "channel_not_found", or a description of the failure. */
export function slackErrorCode(error: unknown): string {
  const data = isRecord(error) ? error.data : undefined;
  return isRecord(data) && typeof data.error === 'string' ? data.error : errorMessage(error);
}

function describeException(error: unknown): string[] {
  if (!(error instanceof Error)) return [];
  const cause = error.cause === undefined ? [] : [`cause: ${errorMessage(error.cause)}`];
  return [error.message || error.name, ...cause];
}

function describeField(name: string, value: unknown): string[] {
  if (value === undefined || value === null || value === '') return [];
  return [
    `${name}: ${typeof value === 'object' ? JSON.stringify(value) : String(value as string)}`,
  ];
}

function describeData(data: unknown): string[] {
  if (!isRecord(data)) return [];
  const metadata = isRecord(data.response_metadata) ? data.response_metadata : {};
  const listOf = (value: unknown): unknown[] => (Array.isArray(value) ? value : []);
  return [
    ...describeField('slack error', data.error),
    ...describeField('needed', data.needed),
    ...describeField('scopes', listOf(metadata.scopes).join(', ')),
    ...describeField('accepted', listOf(metadata.acceptedScopes).join(', ')),
    ...metadataLists.flatMap(([list, label]) =>
      listOf(metadata[list]).flatMap((text) => describeField(label, text)),
    ),
  ];
}

function describeResponse(response: unknown): string[] {
  if (!isRecord(response)) return [];
  return [
    ...describeField('response status', response.status),
    ...describeField('response statusText', response.statusText),
    ...describeData(response.data),
  ];
}
