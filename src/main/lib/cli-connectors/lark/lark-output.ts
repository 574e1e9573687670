import { sha256Hex } from '#main/lib/system/digest.ts';
import { isRecord, parseJson } from '#shared/json.ts';
import { readLastObject } from '../service-tools/tool-output.ts';

export interface LarkStatus {
  /** The tool knows an application through which it reaches Lark. */
  isConfigured: boolean;
  /** Tells one account of one application from all others. Undefined unless a user is signed in. */
  fingerprint?: string;
  name?: string;
}

const nameFields = ['userName', 'user_name', 'name', 'displayName', 'display_name', 'nickname'];
const tenantFields = [
  'tenantName',
  'tenant_name',
  'tenant',
  'orgName',
  'org_name',
  'workspaceName',
];

/** Reads what `lark-cli auth status` prints. */
export function readLarkStatus(output: string): LarkStatus {
  const status = readLastObject(output) ?? {};
  const identities = isRecord(status.identities) ? status.identities : {};
  const user = isRecord(identities.user) ? identities.user : {};
  const readFirst = (fields: readonly string[]): string | undefined =>
    fields
      .flatMap((field) => [user[field], status[field]])
      .map((value) => (typeof value === 'string' ? value.trim() : ''))
      .find((value) => value !== '');
  const application = readFirst(['appId', 'app_id']);
  const isSignedIn =
    String(status.identity).toLowerCase() === 'user' &&
    status.verified !== false &&
    user.verified !== false &&
    user.available !== false;
  const account = [readFirst(['brand']), application, readFirst(['openId', 'open_id'])];
  if (!isSignedIn || account.includes(undefined))
    return { isConfigured: application !== undefined };
  const name = [readFirst(nameFields), readFirst(tenantFields)].filter(Boolean).join(', ');
  return {
    isConfigured: true,
    fingerprint: sha256Hex(JSON.stringify(account)),
    ...(name && { name }),
  };
}

const scopeName = /^[\w.:-]+$/;

/** Returns what the tool says about a command that it has only tried out, or undefined if that is no JSON object. */
export function readLarkDryRun(output: string): Record<string, unknown> | undefined {
  const text = output.trim().replace(/^=== Dry Run ===\s*/, '');
  const report = parseJson(text) ?? parseJson(text.slice(text.indexOf('{')));
  if (!isRecord(report)) return undefined;
  const { error } = report;
  return typeof error === 'string'
    ? { ...report, error: { type: 'validation', message: error } }
    : report;
}

/** Returns the permissions that a command lacks, separated by blanks. `report` is what the tool says about it. */
export function readMissingScopes({ error }: Record<string, unknown> = {}): string | undefined {
  if (!isRecord(error)) return undefined;
  const { missing_scopes: listed, hint, message } = error;
  if (Array.isArray(listed)) return joinScopes(listed);
  const [, quoted, singleQuoted, bare] =
    /--scope[\s=]+(?:"([^"]*)"|'([^']*)'|([\w.,:-]+))/.exec(toText(hint)) ?? [];
  const hinted = joinScopes([quoted ?? singleQuoted ?? bare]);
  if (hinted) return hinted;
  const [, named = ''] = /\bscopes?(?:\(s\))?\s*:\s*(.*)/i.exec(toText(message)) ?? [];
  const names = named.split(/[\s,]+/).map((name) => name.replace(/(?<!\.)\.+$/, ''));
  return joinScopes(
    names.filter((name) => /^[\w.-]+:[\w.:-]+$|^openid$|^offline_access$/.test(name)),
  );
}

/** Returns whether something between this computer and Lark refuses sign-ins, as some company networks do. */
export function isSignInRefusedByNetwork(output: string): boolean {
  const { error } = readLastObject(output) ?? {};
  if (!isRecord(error) || !['auth', 'authentication'].includes(toText(error.type))) return false;
  return /^device authorization failed: .*HTTP 403 [–-] response not JSON$/i.test(
    toText(error.message),
  );
}

/** Returns the valid names once each, or undefined if there are none. */
export function joinScopes(candidates: readonly unknown[]): string | undefined {
  const names = candidates.flatMap((candidate) => toText(candidate).split(/[\s,]+/));
  return [...new Set(names.filter((name) => scopeName.test(name)))].join(' ') || undefined;
}

function toText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
