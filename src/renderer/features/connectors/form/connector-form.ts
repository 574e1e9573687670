import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import { isSameProgram } from '#shared/mcp/programs.ts';
import type { ServerConfigEdit } from '#shared/mcp/server-config.ts';
import { parseCommandLine, quoteWord } from '#shared/mcp/command-line.ts';

/** An environment variable or a request header. Either may hold a password. */
export interface SecretField {
  id: number;
  key: string;
  /** Null keeps the stored value, which is never sent to a page. */
  value: string | null;
  /** The name under which the value is stored. Another name does not keep it. */
  storedKey?: string;
}

/** The values of the connector form. */
export interface CustomServerFormValues {
  name: string;
  /** A local program, or a web service. */
  serverType: 'stdio' | 'http' | 'sse';
  commandLine: string;
  /**
   * Whether a command without arguments runs with the stored ones, which are never sent to a page. Until the user
   * decides, only the same program does, because another one must not learn a password among them.
   */
  keepsArguments?: boolean;
  url: string;
  envVars: SecretField[];
  headers: SecretField[];
  /** For services that do not let applications register themselves. */
  clientId: string;
  /** In seconds. Empty for the default. */
  timeout: string;
}

export type ConnectorFormErrors = Partial<
  Record<'name' | 'commandLine' | 'url' | 'timeout', LabelKey>
>;

/** Returns the form for a connector, or an empty one. */
export function toCustomServerFormValues(connector?: ConnectorState): CustomServerFormValues {
  const {
    type,
    command,
    url = '',
    timeout,
    oauthClientId = '',
    secretNames = [],
  } = connector?.config ?? {
    type: 'stdio',
  };
  const secrets = secretNames.map((key, id): SecretField => ({
    id,
    key,
    value: null,
    storedKey: key,
  }));
  return {
    name: connector?.name ?? '',
    serverType: type,
    commandLine: command ? quoteWord(command) : '',
    url,
    envVars: type === 'stdio' ? secrets : [],
    headers: type === 'stdio' ? [] : secrets,
    clientId: oauthClientId,
    timeout: timeout === undefined ? '' : String(timeout / 1000),
  };
}

export function findFormErrors(
  form: CustomServerFormValues,
  before?: ConnectorState,
): ConnectorFormErrors {
  const errors: ConnectorFormErrors = {};
  if (!form.name.trim()) errors.name = 'connectors.form.nameMissing';
  if (form.serverType === 'stdio') {
    const words = parseCommandLine(form.commandLine);
    if (!words) errors.commandLine = 'connectors.form.quoteOpen';
    else if (!words[0]) errors.commandLine = 'connectors.form.commandMissing';
  } else if (!/^https?:\/\//.test(form.url.trim()) || !URL.canParse(form.url.trim())) {
    const isKept = before && before.config.type !== 'stdio' && !form.url.trim();
    if (!isKept) errors.url = 'connectors.form.urlWrong';
  }
  if (form.timeout.trim() && !(Number(form.timeout) > 0)) {
    errors.timeout = 'connectors.form.timeoutWrong';
  }
  return errors;
}

/**
 * Converts a valid form to the configuration to store. Hidden values that the user did not change are omitted.
 */
export function toServerConfig(
  form: CustomServerFormValues,
  before?: ConnectorState,
): ServerConfigEdit {
  const timeout = form.timeout.trim() ? Number(form.timeout) * 1000 : undefined;
  if (form.serverType === 'stdio') {
    const [command = '', ...args] = parseCommandLine(form.commandLine) ?? [];
    const env = toRecord(form.envVars);
    if (args.length > 0) return { command, env, timeout, args };
    // Omitted arguments keep the stored ones for the same program.
    const isDecided = before?.config.hasArguments && form.keepsArguments !== undefined;
    return { command, env, timeout, ...(isDecided && { args: form.keepsArguments ? null : [] }) };
  }
  const url = form.url.trim() || undefined;
  const isMoved = before?.config.url !== url;
  return {
    url,
    headers: toRecord(form.headers),
    oauthClientId: form.clientId.trim() || undefined,
    timeout,
    // Another address may speak another protocol. Without a type, all of them are tried.
    ...(isMoved ? { type: undefined } : form.serverType === 'sse' && { type: 'sse' }),
  };
}

/** Returns whether the connector has stored arguments that the command line does not replace. */
export function canKeepArguments(
  { commandLine }: CustomServerFormValues,
  before?: ConnectorState,
): boolean {
  return before?.config.hasArguments === true && (parseCommandLine(commandLine)?.length ?? 0) <= 1;
}

export function keepsArguments(
  { commandLine, keepsArguments: chosen }: CustomServerFormValues,
  before?: ConnectorState,
): boolean {
  const [command] = parseCommandLine(commandLine) ?? [];
  return chosen ?? isSameProgram(command, before?.config.command);
}

function toRecord(fields: readonly SecretField[]): Record<string, string | null> {
  const filled = fields.filter(({ key }) => key.trim());
  return Object.fromEntries(filled.map(({ key, value }) => [key.trim(), value]));
}
