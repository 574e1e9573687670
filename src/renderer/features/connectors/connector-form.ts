import type { LabelKey } from '#shared/locale/page-texts.ts';
import type { ConnectorState } from '#shared/mcp/connector.ts';
import type { ServerConfigEdit } from '#shared/mcp/server-config.ts';
import { parseCommandLine, quoteWord } from './command-line.ts';

/** An environment variable or a request header. Either may hold a password. */
export interface SecretField {
  id: number;
  name: string;
  /** Null keeps the stored value, which is never sent to a page. */
  value: string | null;
}

/** The values of the connector form. */
export interface ConnectorForm {
  name: string;
  kind: 'program' | 'web';
  commandLine: string;
  url: string;
  secrets: Record<ConnectorForm['kind'], SecretField[]>;
}

export type ConnectorFormErrors = Partial<Record<'name' | 'commandLine' | 'url', LabelKey>>;

export function toConnectorForm(connector?: ConnectorState): ConnectorForm {
  const { type, command, url = '', secretNames = [] } = connector?.config ?? { type: 'stdio' };
  const kind = type === 'stdio' ? 'program' : 'web';
  return {
    name: connector?.name ?? '',
    kind,
    commandLine: command ? quoteWord(command) : '',
    url,
    secrets: {
      program: [],
      web: [],
      [kind]: secretNames.map((name, id): SecretField => ({ id, name, value: null })),
    },
  };
}

export function findFormErrors(form: ConnectorForm, before?: ConnectorState): ConnectorFormErrors {
  const errors: ConnectorFormErrors = {};
  if (!form.name.trim()) errors.name = 'connectors.form.nameMissing';
  if (form.kind === 'program') {
    const words = parseCommandLine(form.commandLine);
    if (!words) errors.commandLine = 'connectors.form.quoteOpen';
    else if (!words[0]) errors.commandLine = 'connectors.form.commandMissing';
  } else if (!/^https?:\/\//.test(form.url.trim()) || !URL.canParse(form.url.trim())) {
    const isKept = before && before.config.type !== 'stdio' && !form.url.trim();
    if (!isKept) errors.url = 'connectors.form.urlWrong';
  }
  return errors;
}

/**
 * Converts a valid form to the configuration to store. Hidden values that the user did not change are omitted.
 */
export function toServerConfig(form: ConnectorForm, before?: ConnectorState): ServerConfigEdit {
  const timeout = before?.config.timeout;
  const secrets = Object.fromEntries(
    form.secrets[form.kind]
      .filter(({ name }) => name.trim())
      .map(({ name, value }) => [name.trim(), value]),
  );
  if (form.kind === 'program') {
    const [command = '', ...args] = parseCommandLine(form.commandLine) ?? [];
    const isSameCommand = before && form.commandLine === toConnectorForm(before).commandLine;
    return { command, env: secrets, timeout, ...(!isSameCommand && { args }) };
  }
  return {
    url: form.url.trim() || undefined,
    headers: secrets,
    timeout,
    ...(before?.config.type === 'sse' && { type: 'sse' }),
  };
}
