import { parseEnv } from 'node:util';
import { readFileIfExists } from '../core/private-file.ts';

/** Describes the user's own server, which must speak the Messages API. */
export interface ModelServer {
  url: string;
  key: string;
  /** The name of the model on that server. */
  model: string;
  /** The context window in tokens. Undefined if the user has stated an unusable value. */
  contextWindow: number | undefined;
  hasVision: boolean;
}

export const defaultContextWindow = 200_000;
const minContextWindow = 2048;

export interface ModelSettings {
  /** The process environment, which overrides the file. */
  environment: NodeJS.Dict<string>;
  /** This file is read for each request, so an edit takes effect at once. */
  environmentFile: string;
}

export function readModelServer(settings: ModelSettings): ModelServer | undefined {
  const file = parseEnv(readFileIfExists(settings.environmentFile) ?? '');
  const variables = { ...file, ...settings.environment };
  const url = variables.NUVIKWORK_MODEL_URL?.trim();
  if (!url) return undefined;
  return {
    url: url.replace(/(?<!\/)\/+$/, '').replace(/\/v1(\/messages)?$/, ''),
    key: variables.NUVIKWORK_MODEL_KEY?.trim() ?? '',
    model: variables.NUVIKWORK_MODEL_NAME?.trim() ?? '',
    contextWindow: parseContextWindow(variables.NUVIKWORK_MODEL_CONTEXT_WINDOW?.trim()),
    hasVision: !/^(?:false|no|off|0)$/i.test(variables.NUVIKWORK_MODEL_VISION?.trim() ?? ''),
  };
}

/** Accepts "32768", "32,768" and "32k". */
function parseContextWindow(text: string | undefined): number | undefined {
  if (!text) return defaultContextWindow;
  const tokens = Number(text.replaceAll(/[,_]/g, '').replace(/k$/i, 'e3'));
  return Number.isSafeInteger(tokens) && tokens >= minContextWindow ? tokens : undefined;
}
