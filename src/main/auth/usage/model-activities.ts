import * as z from 'zod';
import type { AuthManager } from '#main/auth/auth-manager.ts';
import { buildAsrAuthHeaders } from '#main/lib/network/signing/request-signing.ts';
import { readBoundedBody } from '#main/lib/system/bounded-body.ts';
import { errorMessage } from '#shared/errors.ts';
import type { CategoryLogger } from '#shared/logger.ts';
import {
  MODEL_ACTIVITY_API_PATH,
  type ModelActivity,
  modelActivitySchema,
} from '#shared/models/model-activity.ts';

const requestTimeoutMs = 5000;
const maxAnswerBytes = 256 * 1024;

const answerSchema = z.object({ activities: z.array(z.unknown()), queryAt: z.number() });

interface ModelActivityOptions {
  isAllowed: boolean;
  /** The origins of the model service, one for each region. */
  origins: readonly string[];
  manager: Pick<AuthManager, 'getUser' | 'ensureFreshAccessToken'>;
  fetch: typeof globalThis.fetch;
  version: string;
  platform: string;
  log: CategoryLogger;
}

interface RegionalAnswer {
  url: string;
  activities: ModelActivity[];
  responseSize: number;
  queryAt: number;
}

interface MergedActivity extends Pick<RegionalAnswer, 'responseSize' | 'queryAt'> {
  activity: ModelActivity;
  sourceUrl: string;
}

/** Returns the campaigns of all regions. A region that fails is left out. */
export async function fetchModelActivities(
  options: ModelActivityOptions,
): Promise<{ activities: ModelActivity[]; queryAt: number }> {
  const { isAllowed, origins, log } = options;
  if (!isAllowed) return { activities: [], queryAt: 0 };
  log.info('Model activities querying regional endpoints', { count: origins.length });
  const answers = await Promise.all(origins.map((origin) => queryRegion(origin, options)));
  const merged = mergeModelActivityResults(answers.filter((answer) => answer !== undefined));
  const queryAt = Math.max(0, ...merged.map((entry) => entry.queryAt));
  if (merged.length > 0) logModelActivitiesResult(merged, queryAt, log);
  return { activities: merged.map(({ activity }) => activity), queryAt };
}

/** Keeps the newest copy of each activity, in the order in which the activities were first seen. */
function mergeModelActivityResults(answers: readonly RegionalAnswer[]): MergedActivity[] {
  const merged = new Map<string, MergedActivity>();
  for (const { url: sourceUrl, activities, responseSize, queryAt } of answers) {
    for (const activity of activities) {
      const key = JSON.stringify([activity.activityId, activity.modelName]);
      const isNewer = queryAt > (merged.get(key)?.queryAt ?? -Infinity);
      if (isNewer) merged.set(key, { activity, sourceUrl, responseSize, queryAt });
    }
  }
  return [...merged.values()];
}

async function queryRegion(
  origin: string,
  options: ModelActivityOptions,
): Promise<RegionalAnswer | undefined> {
  const url = origin + MODEL_ACTIVITY_API_PATH;
  const headers = await buildModelActivityAuthHeaders(url, options);
  if (!headers) return undefined;
  try {
    const signal = AbortSignal.timeout(requestTimeoutMs);
    const response = await options.fetch(url, { headers, signal, redirect: 'error' });
    const body = await readBoundedBody(response, maxAnswerBytes);
    if (!response.ok) throw new Error(`The model service returned ${response.status}`);
    const answer = answerSchema.parse(JSON.parse(new TextDecoder().decode(body)));
    const activities = answer.activities.flatMap(
      (raw) => modelActivitySchema.safeParse(raw).data ?? [],
    );
    return { url, activities, responseSize: body.byteLength, queryAt: answer.queryAt };
  } catch (error) {
    options.log.warn('Failed to read model activities', { url, error: errorMessage(error) });
    return undefined;
  }
}

async function buildModelActivityAuthHeaders(
  url: string,
  { manager, version, platform, log }: ModelActivityOptions,
): Promise<Record<string, string> | null> {
  const skip = (what: string): null => {
    log.warn(`Model activities request skipped because ${what} is unavailable`);
    return null;
  };
  try {
    const user = manager.getUser();
    if (!user) return skip('user');
    const token = await manager.ensureFreshAccessToken();
    if (!token) return skip('auth token');
    if (!user.id || user.id !== manager.getUser()?.id) return skip('user id');
    return buildAsrAuthHeaders({
      url,
      path: MODEL_ACTIVITY_API_PATH,
      idePlatform: 'dovri_work',
      ideVersion: version,
      osPlatform: platform,
      method: 'GET',
      user: { uid: user.id, token, name: user.name ?? '', email: user.email ?? '' },
    });
  } catch (error) {
    log.warn('Failed to build model activities auth headers', { error: errorMessage(error) });
    return null;
  }
}

function logModelActivitiesResult(merged: MergedActivity[], queryAt: number, log: CategoryLogger) {
  log.info('Model activities response parsed', {
    strategy: 'regional',
    count: merged.length,
    queryAt,
    activities: merged.map(({ activity: { detailUrl = null, ...activity }, sourceUrl }) => ({
      ...activity,
      hasDetailUrl: detailUrl !== null,
      detailUrl,
      sourceUrl,
    })),
  });
}
