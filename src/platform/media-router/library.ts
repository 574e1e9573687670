import { listExposedEndpoints, resolveExposedEndpoint } from './catalogue.ts';
import { handleOf, type MediaEndpoint, type MediaValues } from './endpoint.ts';
import { parseFlags, readParameters, toFlag } from './parameters.ts';

export const HOST_API_VERSION = 1;

/** Does for the router everything that touches files, the network or the user's settings. */
export interface RouterHost {
  isAvailable(endpoint: MediaEndpoint): boolean;
  submit(endpoint: MediaEndpoint, body: MediaValues, delivery: MediaValues): Promise<unknown>;
  status(taskId: string): Promise<unknown>;
  cancel(taskId: string): Promise<unknown>;
}

/** Runs a command line and returns its result as JSON data. The message of an error is meant for the agent. */
export async function execute(
  [command, subject, ...rest]: readonly string[],
  host: RouterHost,
): Promise<unknown> {
  if (command === 'list') {
    const endpoints = listExposedEndpoints().filter((endpoint) => host.isAvailable(endpoint));
    return { endpoints: endpoints.map(summarize) };
  }
  if (subject && command === 'status') return host.status(subject);
  if (subject && command === 'cancel') return host.cancel(subject);
  if (!subject || (command !== 'params' && command !== 'run')) {
    throw new Error(
      'Usage: list | params HANDLE | run HANDLE --FLAG VALUE … | status TASK_ID | cancel TASK_ID',
    );
  }
  const endpoint = resolveExposedEndpoint(subject);
  if (!host.isAvailable(endpoint)) throw new Error(`Model endpoint '${subject}' is not available.`);
  if (command === 'params') {
    const parameters = endpoint.parameters.map(({ name, ...rules }) => ({
      flag: `--${toFlag(name)}`,
      ...rules,
    }));
    return { ...summarize(endpoint), parameters };
  }
  const { flags, extra } = parseFlags(rest);
  const values = readParameters(endpoint, flags, true);
  // Declared values come last, so that an extra field cannot replace one that has been checked.
  const body = { ...extra, ...(endpoint.buildBody?.(values) ?? values) };
  const delivery = {
    output_name: flags['output-name'],
    artifact_purpose: flags['artifact-purpose'],
  };
  return host.submit(endpoint, body, delivery);
}

function summarize(endpoint: MediaEndpoint) {
  const { description, inputTypes, outputType, tags } = endpoint;
  return { handle: handleOf(endpoint), description, inputTypes, outputType, tags };
}
