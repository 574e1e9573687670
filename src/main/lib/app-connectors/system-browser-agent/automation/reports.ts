import { isRecord, parseJson } from '#shared/json.ts';
import { cleanAnswer } from '#shared/model-api/clean-answer.ts';

const SCREENSHOT_KINDS = ['step', 'final', 'error'] as const;
const MAX_SCREENSHOT_CAPTION_CHARS = 500;
const MAX_SCREENSHOT_PAGE_URL_CHARS = 2048;
const MAX_SCREENSHOT_PAGE_TITLE_CHARS = 300;

interface ScreenshotRecord {
  runId: string;
  seq: number;
  step: number;
  kind: (typeof SCREENSHOT_KINDS)[number];
  caption?: string;
  pageUrl?: string;
  pageTitle?: string;
}

/** Returns what the browser says about a screenshot, or undefined if it is malformed or belongs to another run. */
export function normalizeScreenshotPayload(
  payload: unknown,
  runId: string,
): ScreenshotRecord | undefined {
  if (!isRecord(payload) || payload.runId !== runId) return undefined;
  const { seq, step } = payload;
  const kind = SCREENSHOT_KINDS.find((known) => known === payload.kind);
  if (!kind || typeof seq !== 'number' || !Number.isSafeInteger(seq) || seq < 1) return undefined;
  const isStepValid = typeof step === 'number' && Number.isSafeInteger(step) && step >= 0;
  if (step !== undefined && !isStepValid) return undefined;
  const caption = cut(payload.caption, MAX_SCREENSHOT_CAPTION_CHARS);
  const pageUrl = cut(payload.pageUrl, MAX_SCREENSHOT_PAGE_URL_CHARS);
  const pageTitle = cut(payload.pageTitle, MAX_SCREENSHOT_PAGE_TITLE_CHARS);
  return {
    runId,
    seq,
    step: isStepValid ? step : 0,
    kind,
    ...(caption && { caption }),
    ...(pageUrl && { pageUrl }),
    ...(pageTitle && { pageTitle }),
  };
}

/** Returns a summary for the user. Raw JSON never becomes one. */
export function normalizePartialSummary(value: unknown, fallback = ''): string {
  if (typeof value !== 'string') return fallback;
  const text = cleanAnswer(value);
  if (!text) return fallback;
  if (!looksLikeJson(text)) return text;
  const parsed = parseJson(text);
  const summary =
    isRecord(parsed) && typeof parsed.summary === 'string' ? parsed.summary.trim() : '';
  return summary && !looksLikeJson(summary) ? summary : fallback;
}

/** Returns what a log may say about a message of the browser. */
export function describeCallbackFrame(
  text: string,
  runId: string,
): { method: string; requestId: string; runId: string } {
  const frame = parseJson(text);
  if (frame === undefined) return { method: '<invalid-json>', requestId: '', runId };
  const fields = isRecord(frame) ? frame : {};
  const params = isRecord(fields.params) ? fields.params : {};
  const requestId = toText(fields.requestId);
  const named = toText(fields.runId) || toText(params.runId);
  return { method: toText(fields.method), requestId, runId: named || (requestId ? '' : runId) };
}

function looksLikeJson(text: string): boolean {
  return text.startsWith('{') || text.startsWith('[');
}

function toText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** Cuts between characters, not within one. */
function cut(value: unknown, maxLength: number): string {
  const text = toText(value);
  if (text.length <= maxLength) return text;
  return text.slice(0, maxLength).replace(/[\uD800-\uDBFF]$/, '');
}
