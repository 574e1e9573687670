import { hasErrorCode } from '#shared/errors.ts';
import type { ModelCatalogSnapshot } from './catalog-snapshot.ts';
import { type ResolvedModelRoute, resolveCatalogRoute } from './model-routes.ts';

const lineBreak = /[\r\n\v\f\u0085\u2028\u2029]/;
const trailingNote = /(?<!\s)\s*[(（][^()（）/]*[)）]$/;
const kimiName = /^kimi(?:(?:-k\d+(?:(?:\.\d+)+|p\d+)?|-code)(?:-[a-z\d]+(?:\.[a-z\d]+)*)*)?$/;

export function isKimiModelName(name: unknown, stripTrailingNote = false): boolean {
  if (typeof name !== 'string' || lineBreak.test(name)) return false;
  const plain = stripTrailingNote ? name.trim().replace(trailingNote, '') : name.trim();
  const normalized = plain
    .toLowerCase()
    .replace(/^(?:kimi|moonshotai)\//, '')
    .replaceAll(/\s+(?:[-_]\s*)?|[-_]\s*/g, '-');
  return kimiName.test(normalized);
}

const legacyImageRoute = Object.freeze({
  modeKey: 'nuvik3.7-plus',
  modelId: 'nuvik3.7-plus',
  apiProtocol: 'openai',
  catalogSource: 'desktop-compatibility',
  limits: {},
  selection: 'legacy-image',
} as const);

/** Returns the cheapest model that reads images, for a catalogue without a route for that purpose. */
export function resolveImageModelApiFallback(
  snapshot: ModelCatalogSnapshot,
):
  | (ResolvedModelRoute & { selection: 'cheapest-vision'; priceFactor: number })
  | typeof legacyImageRoute {
  const candidates = snapshot.models
    .filter(({ enabled, capabilities }) => enabled && capabilities.vision)
    .map(({ key, billing }) => ({ key, priceFactor: billing.priceFactor }))
    .filter(isPriced)
    .toSorted((a, b) => a.priceFactor - b.priceFactor);
  for (const { key, priceFactor } of candidates) {
    try {
      const route = resolveCatalogRoute(snapshot, key, 'dovri-cli');
      return { ...route, selection: 'cheapest-vision', priceFactor };
    } catch (error) {
      if (!hasErrorCode(error, 'model_route_missing', 'model_route_harness_incompatible'))
        throw error;
    }
  }
  return legacyImageRoute;
}

interface ReviewCandidate {
  enable: boolean;
  key: string;
  maxInputTokens?: number;
  priceFactor?: number;
}

export interface AutoReviewModel {
  model: string;
  contextWindow: number;
}

/** Returns the configured model or else the cheapest, if it is large enough. A configured model has no fallback. */
export function selectAutoReviewModel(
  candidates: readonly ReviewCandidate[],
  { contextWindow, model }: { contextWindow: number; model?: string },
): AutoReviewModel | undefined {
  const [chosen] = candidates
    .filter(({ enable, key, maxInputTokens = NaN }) => {
      return enable && key && Number.isFinite(maxInputTokens) && maxInputTokens >= contextWindow;
    })
    .filter((candidate) => (model ? candidate.key === model : isPriced(candidate)))
    .toSorted((a, b) => (a.priceFactor ?? 0) - (b.priceFactor ?? 0) || (a.key < b.key ? -1 : 1));
  return chosen && { model: chosen.key, contextWindow };
}

function isPriced<Model extends { priceFactor?: number }>(
  model: Model,
): model is Model & { priceFactor: number } {
  const { priceFactor = NaN } = model;
  return Number.isFinite(priceFactor) && priceFactor >= 0;
}
