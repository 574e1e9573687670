import { parseEnv } from 'node:util';
import { readFileIfThere } from '../core/private-file.ts';

/** A server of the user's that speaks the Messages API. */
export interface ModelServer {
  url: string;
  key: string;
  /** What that server calls the model. */
  model: string;
}

export interface ModelSettings {
  /** The variables of the process, which win over those of the file. */
  environment: NodeJS.Dict<string>;
  /** Read for each request, so that an edit counts at once. */
  environmentFile: string;
}

export function readModelServer(settings: ModelSettings): ModelServer | undefined {
  const file = parseEnv(readFileIfThere(settings.environmentFile) ?? '');
  const variables = { ...file, ...settings.environment };
  const url = variables.NUVIKWORK_MODEL_URL?.trim();
  if (!url) return undefined;
  return {
    url: url.replace(/\/+$/, '').replace(/\/v1(\/messages)?$/, ''),
    key: variables.NUVIKWORK_MODEL_KEY?.trim() ?? '',
    model: variables.NUVIKWORK_MODEL_NAME?.trim() ?? '',
  };
}
