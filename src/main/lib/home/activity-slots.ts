import { createHash } from 'node:crypto';
import type * as z from 'zod';
import {
  getActivityManifestFingerprint,
  selectActivityConfigForSlot,
} from '#main/lib/observability/usage/growth-activities.ts';
import { Emitter } from '#shared/async/emitter.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  type ActivityConfig,
  type ActivityManifest,
  activityManifestSchema,
  activitySlotConfigValueSchema,
  pickLanguage,
  type ShownActivity,
} from '#shared/home/content.ts';
import {
  assertChannelAssetUrlInScope,
  assertChannelPointerVersionUrl,
  type AssetManifest,
  assetManifestSchema,
  type ChannelFetch,
  type ChannelPointer,
  channelPointerSchema,
  fetchEntryBytes,
  fetchJsonUrl,
} from './activity-channel.ts';
import { describeIssues } from './content-entry.ts';

const maxDocumentBytes = 64 * 1024;
const defaultHeight = 160;

interface CurrentActivity {
  manifest: ActivityManifest;
  /** The digest of the verified entry page. An activity without a channel has none. */
  sha256?: string;
}

/** Holds the activity that each slot of the window shows. */
export class ActivitySlots {
  readonly #changes = new Emitter<string>();
  readonly onChanged = this.#changes.on;
  readonly #currentValues = new Map<string, CurrentActivity>();
  readonly #revisions = new Map<string, number>();
  readonly #fetch: ChannelFetch;
  readonly #log: CategoryLogger;

  constructor(deps: { fetch: ChannelFetch; log: CategoryLogger }) {
    this.#fetch = deps.fetch;
    this.#log = deps.log;
  }

  /** Applies a new configuration of the slot. Only the latest one ever takes effect. */
  async updateSlot(slotId: string, value: unknown): Promise<void> {
    const revision = this.#nextSlotRevision(slotId);
    if (value === null) return this.#clearSlot(slotId, 'remote-null');
    const config = activitySlotConfigValueSchema.safeParse(value);
    if (config.error) return this.#reportInvalid(slotId, config.error);
    const activity = selectActivityConfigForSlot(config.data, slotId);
    if (!activity) return this.#clearSlot(slotId, 'no-selected-activity');
    const { channelUrl } = activity;
    if (!channelUrl) {
      const { data, error } = activityManifestSchema.safeParse(activity);
      if (error) return this.#reportInvalid(slotId, error);
      return this.#applyResolvedSlot(slotId, { manifest: data }, 'direct');
    }
    try {
      const resolved = await this.#resolveChannel(slotId, activity, channelUrl);
      if (this.#revisions.get(slotId) === revision) {
        this.#applyResolvedSlot(slotId, resolved, 'channel');
      }
    } catch (error) {
      this.#log.warn('Failed to resolve an activity channel', {
        slotId,
        error: errorMessage(error),
      });
    }
  }

  /** Loads the page of the slot's activity. Returns undefined if there is none, or if it has changed since. */
  async show(slotId: string, language: string): Promise<ShownActivity | undefined> {
    const current = this.#currentValues.get(slotId);
    if (!current) return undefined;
    const { activityId, version, entry, fallback, size, frequency, ...rest } = current.manifest;
    const bytes = await fetchEntryBytes(entry, this.#fetch);
    if (current.sha256 && current.sha256 !== sha256(bytes)) return undefined;
    const { openUrl } = rest.capabilities;
    const isAllowed = openUrl && rest.allowedOpenUrlOrigins.includes(new URL(openUrl).origin);
    return {
      id: `${activityId}@${version}`,
      title: pickLanguage(fallback.title, language)!,
      html: new TextDecoder().decode(bytes),
      height: size?.height ?? defaultHeight,
      ...(isAllowed && { openUrl }),
      maxImpressions: frequency?.maxImpressions,
    };
  }

  async #resolveChannel(
    slotId: string,
    activity: ActivityConfig,
    channelUrl: string,
  ): Promise<CurrentActivity> {
    const pointer = channelPointerSchema.parse(
      await fetchJsonUrl(channelUrl, 'channel', maxDocumentBytes, this.#fetch),
    );
    const manifest = buildResolvedChannelManifest(slotId, activity, pointer);
    const { sha256: digest } = await verifyChannelAssetManifest(
      activity,
      channelUrl,
      pointer,
      manifest,
      this.#fetch,
    );
    return { manifest, sha256: digest.toLowerCase() };
  }

  #applyResolvedSlot(slotId: string, next: CurrentActivity, source: 'direct' | 'channel'): void {
    const { activityId, version } = next.manifest;
    const fields = { slotId, activityId, version, source };
    const current = this.#currentValues.get(slotId);
    this.#currentValues.set(slotId, next);
    const fingerprint = getActivityManifestFingerprint(next.manifest);
    if (fingerprint === getActivityManifestFingerprint(current?.manifest)) {
      return this.#log.debug('Activity slot unchanged, skip broadcast', fields);
    }
    this.#changes.emit(slotId);
    this.#log.info('Activity slot updated', fields);
  }

  #clearSlot(slotId: string, reason: 'remote-null' | 'no-selected-activity'): void {
    if (!this.#currentValues.delete(slotId)) return;
    this.#changes.emit(slotId);
    this.#log.info('Activity slot cleared', { slotId, reason });
  }

  #reportInvalid(slotId: string, error: z.ZodError): void {
    const issues = describeIssues(error);
    this.#log.warn('Invalid activity slot value, dropping', { slotId, issues });
  }

  #nextSlotRevision(slotId: string): number {
    const revision = (this.#revisions.get(slotId) ?? 0) + 1;
    this.#revisions.set(slotId, revision);
    return revision;
  }
}

/** Returns the manifest of the version to which the channel points. */
function buildResolvedChannelManifest(
  slotId: string,
  activity: ActivityConfig,
  { entry, version }: ChannelPointer,
): ActivityManifest {
  if (!version) throw new Error('channel-version-missing');
  const { data, error } = activityManifestSchema.safeParse({ ...activity, slotId, entry, version });
  if (error) throw new Error(`channel-manifest-invalid: ${describeIssues(error).join('; ')}`);
  return data;
}

/** Checks that the entry page belongs to the activity and is the one that was published. Throws the reason otherwise. */
export async function verifyChannelAssetManifest(
  { activityId }: Pick<ActivityConfig, 'activityId'>,
  channelUrl: string,
  { manifestUrl }: ChannelPointer,
  { entry, version }: { entry: string; version: string },
  fetch: ChannelFetch,
): Promise<AssetManifest> {
  if (!manifestUrl) throw new Error('channel-manifest-url-missing');
  const inScope = (url: string, code: string) =>
    assertChannelAssetUrlInScope(activityId, channelUrl, url, code);
  inScope(entry, 'channel-entry-url-out-of-scope');
  inScope(manifestUrl, 'channel-manifest-url-out-of-scope');
  const ofVersion = (url: string, file: string, code: string) =>
    assertChannelPointerVersionUrl(channelUrl, url, version, file, code);
  ofVersion(entry, 'index.html', 'channel-entry-version-path-mismatch');
  ofVersion(manifestUrl, 'manifest.json', 'channel-manifest-version-path-mismatch');
  const assets = assetManifestSchema.parse(
    await fetchJsonUrl(manifestUrl, 'channel-manifest', maxDocumentBytes, fetch),
  );
  if (assets.activityId !== activityId) throw new Error('channel-manifest-activity-mismatch');
  if (assets.version !== version) throw new Error('channel-manifest-version-mismatch');
  if (assets.entry !== entry) throw new Error('channel-manifest-entry-mismatch');
  if (sha256(await fetchEntryBytes(entry, fetch)) !== assets.sha256.toLowerCase()) {
    throw new Error('channel-entry-sha-mismatch');
  }
  return assets;
}

function sha256(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex');
}
