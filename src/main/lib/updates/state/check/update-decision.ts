import { sanitizeLogUrl } from '#main/lib/logging/log-redaction.ts';
import { isRecord, toTrimmedText } from '#shared/json.ts';
import { isLoopbackHost } from '#shared/loopback-host.ts';
import { compareUpgradeVersions, isValidUpgradeVersion } from '#shared/profile/release-version.ts';
import { parseUrl } from '#shared/profile/urls.ts';
import {
  type DownloadResource,
  UpgradeAction,
  UpgradeResourceType,
} from '#shared/updates/update-query.ts';

/** What the update service wants this installation to do. */
export interface UpdateDecision {
  action: UpgradeAction;
  resultCode: unknown;
  resultMessage: unknown;
  /** The offer as it was sent. */
  upgradeInfo: Record<string, unknown> | undefined;
  /** The delay before the next automatic check. */
  nextReqIntervalMs: unknown;
  forceUpgrade: boolean;
  silent: boolean;
  showTips: boolean;
  // A rollback or reinstallation has these.
  rollbackAction?: unknown;
  rollBackInstallVersion?: unknown;
  rollBackInstallResources?: unknown;
  reinstallUrl?: unknown;
  // Only a rollback has these.
  rollBackLocalVersion?: unknown;
  forceRollback?: boolean;
}

/** The terms of an offer. */
export interface UpdatePlan {
  planId?: unknown;
  /** For how many days the user can defer the offer. */
  silenceDays?: unknown;
  /** Identifies the offer, so that the service knows which one was applied or deferred. */
  planRevision?: unknown;
  releaseLine?: unknown;
}

interface ValidationOptions {
  requireReleaseLineEcho: boolean;
  localReleaseLine: string;
}

const minuteMs = 60_000;
const checkIntervalRangeMs = { min: minuteMs, max: 30 * 24 * 60 * minuteMs };
const maxSilenceDays = 365;
const maxPlanRevisionLength = 128;
const planRevisionPattern = /^[\w.:-]+$/;
const sha512Pattern = /^[\da-f]{128}$/i;

const actions: readonly unknown[] = Object.values(UpgradeAction);
const isAction = (value: unknown): value is UpgradeAction => actions.includes(value);

export function interpretUpgradeResponse(answer: Record<string, unknown>): UpdateDecision {
  const upgradeInfo = isRecord(answer.upgradeInfo) ? answer.upgradeInfo : undefined;
  const info = upgradeInfo ?? {};
  const action = readAction(answer.upgradeAction, upgradeInfo !== undefined);
  const isRollback = action === UpgradeAction.Rollback;
  return {
    action,
    resultCode: answer.resultCode,
    resultMessage: answer.resultMessage,
    upgradeInfo,
    nextReqIntervalMs: answer.nextReqInterval,
    forceUpgrade: info.forceUpgrade === true,
    silent: info.forceSilent === true,
    showTips: info.updateTips === true,
    ...((isRollback || action === UpgradeAction.Reinstall) && {
      rollbackAction: info.rollbackAction,
      rollBackInstallVersion: info.rollBackInstallVersion,
      rollBackInstallResources: info.rollBackInstallResources,
      reinstallUrl: info.reinstallUrl,
    }),
    ...(isRollback && {
      rollBackLocalVersion: info.rollBackLocalVersion,
      forceRollback: info.forceRollback === true,
    }),
  };
}

/** Reads the answer of a business update service as a decision for the current version. */
export function interpretBizUpdateResponse(
  answer: Record<string, unknown>,
  currentVersion: string,
): UpdateDecision {
  const update = isRecord(answer.update) ? answer.update : undefined;
  const resources = [
    mapPackage(update?.full_package, UpgradeResourceType.Full),
    mapPackage(update?.delta_package, UpgradeResourceType.Delta),
    mapPackage(update?.upgrade_package, UpgradeResourceType.Upgrade),
    mapPackage(update?.reinstall_package, UpgradeResourceType.Reinstall),
  ].filter((resource) => resource !== undefined);
  const seconds = answer.next_check_interval_seconds;
  const oldest = update?.min_supported_version;
  const isUnsupported =
    isValidUpgradeVersion(oldest) && compareUpgradeVersions(currentVersion, oldest) < 0;
  const decision = interpretUpgradeResponse({
    upgradeAction: answer.action,
    resultMessage: answer.reason,
    nextReqInterval: typeof seconds === 'number' ? seconds * 1000 : (seconds ?? undefined),
    upgradeInfo: update && {
      version: update.version,
      resources,
      forceUpgrade: update.force_upgrade === true || isUnsupported,
      updateTips: true,
      forceRollback: update.force_upgrade,
      rollBackInstallVersion: update.version,
      rollBackInstallResources: resources,
      reinstallUrl: resources.find(
        ({ resourceType }) => resourceType === UpgradeResourceType.Reinstall,
      )?.url,
    },
  });
  return answer.action === UpgradeAction.Limit
    ? { ...decision, action: UpgradeAction.Limit }
    : decision;
}

/** Returns undefined if the service has sent no such package. */
export function mapPackage(
  sent: unknown,
  resourceType: UpgradeResourceType,
): DownloadResource | undefined {
  if (!isRecord(sent)) return undefined;
  const url = toTrimmedText(sent.download_url);
  if (!url) return undefined;
  const text = (value: unknown) => (typeof value === 'string' ? value.trim() : undefined);
  return {
    resourceType,
    url,
    sha512: toTrimmedText(sent.checksum_sha512),
    md5: toTrimmedText(sent.checksum_md5) || undefined,
    size: typeof sent.size_bytes === 'number' ? sent.size_bytes : Number.NaN,
    platform: text(sent.platform),
    arch: text(sent.arch),
    packageKind: text(sent.package_kind),
    targetVersion:
      resourceType === UpgradeResourceType.Delta ? toTrimmedText(sent.delta_from_version) : null,
  };
}

/** Returns the packages of an offer that can be checked once they are downloaded. */
export function listDownloadResources(resources: unknown): DownloadResource[] {
  if (!Array.isArray(resources)) return [];
  return (resources.filter(isRecord) as unknown[] as DownloadResource[]).filter(isVerifiable);
}

/** Returns the package to install if no delta applies: the full one, else another that needs no earlier version. */
function pickDownloadResource(resources: unknown): DownloadResource | null {
  const usable = listDownloadResources(resources);
  const find = (type: UpgradeResourceType) =>
    usable.find(({ resourceType }) => resourceType === type);
  return find(UpgradeResourceType.Full) ?? find(UpgradeResourceType.Upgrade) ?? null;
}

/** Returns the packages to install from: the full one, and the delta from the current version if there is one. */
export function pickDownloadResources(
  resources: unknown,
  currentVersion: string,
): { full: DownloadResource; delta?: DownloadResource } | null {
  const full = pickDownloadResource(resources);
  if (!full) return null;
  if (full.resourceType !== UpgradeResourceType.Full || !currentVersion) return { full };
  const delta = listDownloadResources(resources).find(
    ({ resourceType, targetVersion }) =>
      resourceType === UpgradeResourceType.Delta && targetVersion === currentVersion,
  );
  return delta ? { full, delta } : { full };
}

/** Returns the code of the first rule that the answer breaks, or null if it is valid. */
export function validateCommonFields(
  { action, nextReqIntervalMs }: Pick<UpdateDecision, 'action' | 'nextReqIntervalMs'>,
  { silenceDays, planRevision, releaseLine }: UpdatePlan,
  { requireReleaseLineEcho, localReleaseLine }: ValidationOptions,
): string | null {
  const { min, max } = checkIntervalRangeMs;
  if (isSet(nextReqIntervalMs) && !isIntegerWithin(nextReqIntervalMs, min, max)) {
    return 'invalid_check_interval';
  }
  if (isSet(silenceDays) && !isIntegerWithin(silenceDays, 0, maxSilenceDays)) {
    return 'invalid_silence_days';
  }
  if (isSet(planRevision) && !isPlanRevision(planRevision)) return 'invalid_plan_revision';
  const line = toTrimmedText(releaseLine);
  const isActionable = action !== UpgradeAction.Idle && action !== UpgradeAction.Limit;
  if (requireReleaseLineEcho && isActionable && !line) return 'release_line_missing';
  return line && line !== localReleaseLine ? 'release_line_mismatch' : null;
}

/** Returns the code under which a failed check is shown and reported. */
export function normalizeUpdateCheckFailure(
  kind: 'unavailable' | 'rejected',
  message: string,
): string {
  const text = message.toLowerCase();
  if (/authentication|unauthorized|401/.test(text)) return 'authentication_failed';
  if (/missing_endpoint_or_session|identity_scope/.test(text)) return 'identity_scope_unavailable';
  if (kind === 'unavailable') return 'service_unavailable';
  if (text.includes('signature')) return 'package_signature_failed';
  if (/hash|sha512|md5|size|package_|release_line|platform|arch/.test(text)) {
    return 'package_integrity_failed';
  }
  return 'response_rejected';
}

/** Returns the parts of a business answer that may be logged. */
export function summarizeBizUpdateResponseForLog(answer: unknown) {
  if (!isRecord(answer)) return null;
  const update = isRecord(answer.update) ? answer.update : null;
  const pick = (source: Record<string, unknown>, names: readonly string[]) =>
    Object.fromEntries(names.map((name) => [name, source[name] ?? null]));
  return {
    ...pick(answer, ['action', 'reason', 'next_check_interval_seconds']),
    update: update && {
      ...pick(update, updateFields),
      ...Object.fromEntries(packageFields.map((name) => [name, summarizePackage(update[name])])),
    },
  };
}

const updateFields = [
  'version',
  'release_line',
  'release_type',
  'plan_id',
  'plan_revision',
  'min_supported_version',
  'force_upgrade',
  'silence_days',
];
const packageFields = ['full_package', 'delta_package', 'upgrade_package', 'reinstall_package'];
const packageTexts = ['checksum_md5', 'checksum_sha512', 'platform', 'arch', 'package_kind'];

function summarizePackage(sent: unknown) {
  if (!isRecord(sent)) return null;
  const url = toTrimmedText(sent.download_url);
  return {
    // Download addresses may be signed.
    url: url ? sanitizeLogUrl(url.split(/[?#]/)[0] ?? '') : null,
    size_bytes: typeof sent.size_bytes === 'number' ? sent.size_bytes : null,
    ...Object.fromEntries(packageTexts.map((name) => [name, toTrimmedText(sent[name]) || null])),
  };
}

function readAction(sent: unknown, hasOffer: boolean): UpgradeAction {
  if (!isAction(sent) || sent === UpgradeAction.Limit) return UpgradeAction.Idle;
  // A reinstallation may also start from a web page.
  return hasOffer || sent === UpgradeAction.Reinstall ? sent : UpgradeAction.Idle;
}

/** Nothing is installed that could not be checked, or that anybody on the way could have replaced. */
function isVerifiable({ url, sha512, size }: DownloadResource): boolean {
  const address = typeof url === 'string' ? parseUrl(url) : undefined;
  const isPrivate =
    address?.protocol === 'https:' ||
    address?.protocol === 'file:' ||
    (address?.protocol === 'http:' && isLoopbackHost(address.hostname));
  return isPrivate && sha512Pattern.test(sha512) && Number.isSafeInteger(size) && size > 0;
}

function isSet(value: unknown): boolean {
  return value !== undefined && value !== null;
}

function isIntegerWithin(value: unknown, min: number, max: number): boolean {
  return Number.isSafeInteger(value) && (value as number) >= min && (value as number) <= max;
}

function isPlanRevision(value: unknown): boolean {
  return (
    typeof value === 'string' &&
    value.length <= maxPlanRevisionLength &&
    planRevisionPattern.test(value)
  );
}
