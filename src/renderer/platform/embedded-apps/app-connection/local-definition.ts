import type { Implementation } from '@modelcontextprotocol/client';
import { LATEST_PROTOCOL_VERSION } from '@modelcontextprotocol/ext-apps/app-bridge';
import { withAgentEventSelection } from '#shared/embedded-apps/agent-event-capabilities.ts';
import { appError } from '#shared/embedded-apps/errors.ts';
import {
  type InitialHostContext,
  parseInitialHostContext,
} from '#shared/embedded-apps/initial-host-context.ts';
import { copyJson, measureJson } from '#shared/embedded-apps/json-data.ts';
import {
  DEFAULT_REQUEST_TIMEOUT_MS,
  parseRequestLimits,
  parseTimeout,
  type RequestLimits,
} from '#shared/embedded-apps/options.ts';
import { isRecord } from '#shared/json.ts';
import { checkRequestParams, checkRequestResult } from '../connection/method-schemas.ts';
import { freezeJson } from '../host-context/equal-json.ts';
import type { HostContext } from '../host-context/host-context.ts';
import {
  type AnyCapabilities,
  type AppCapabilities,
  fromWireCapabilities,
  type HostCapabilities,
  toWireCapabilities,
} from './capabilities.ts';
import type { ConnectionRole } from './connection-state.ts';

export interface ConnectionOptions {
  /** Only for a host: what the application is told about its surroundings. */
  hostContext?: HostContext;
  /** Only for an application: what it assumes about the display until the connection is ready. */
  initialHostContext?: InitialHostContext;
  initializationTimeoutMs?: number;
  closeTimeoutMs?: number;
  requestLimits?: Partial<RequestLimits>;
}

/** One end's own records, checked and frozen. */
export interface LocalDefinition {
  info: Implementation;
  capabilities: AnyCapabilities;
  hostContext: HostContext;
  initialHostContext: InitialHostContext;
  limits: RequestLimits;
  initializationTimeout: number;
  closeTimeout: number;
}

const optionKeys: readonly unknown[] = [
  'hostContext',
  'initialHostContext',
  'initializationTimeoutMs',
  'closeTimeoutMs',
  'requestLimits',
];
const defaultCloseTimeoutMs = 5000;

export function parseLocalDefinition(
  role: ConnectionRole,
  info: Implementation,
  capabilities: HostCapabilities | AppCapabilities,
  options: ConnectionOptions = {},
): LocalDefinition {
  const given = readOptions(options);
  if (role === 'app' && given.hostContext !== undefined) {
    throw appError('ConfigurationError', 'App does not configure host context');
  }
  if (role === 'host' && given.initialHostContext !== undefined) {
    throw appError('ConfigurationError', 'Host does not configure initial display hints');
  }
  const initialHostContext =
    given.initialHostContext === undefined ? {} : parseInitialHostContext(given.initialHostContext);
  const limits = parseRequestLimits(given.requestLimits);
  const hostContext = given.hostContext ?? {};
  const bytes = measureJson(
    {
      info,
      capabilities,
      hostContext,
      ...(given.initialHostContext !== undefined && { initialHostContext }),
    },
    limits.maxMessageBytes,
  );
  if (bytes === undefined) {
    throw appError('ConfigurationError', 'Expected JSON connection configuration');
  }
  if (bytes > limits.maxMessageBytes) {
    throw appError('ResourceLimitError', 'Connection configuration exceeds the byte limit');
  }
  const records = copyJson({ info, capabilities, hostContext });
  return {
    ...freezeJson(role === 'host' ? checkHost(records) : checkApp(records)),
    initialHostContext,
    limits,
    initializationTimeout: parseTimeout(given.initializationTimeoutMs, DEFAULT_REQUEST_TIMEOUT_MS),
    closeTimeout: parseTimeout(given.closeTimeoutMs, defaultCloseTimeoutMs),
  };
}

function readOptions(options: unknown): ConnectionOptions {
  if (!isRecord(options)) throw appError('ConfigurationError', 'Expected connection options');
  const properties = Reflect.ownKeys(options).map((key) => {
    const property = Object.getOwnPropertyDescriptor(options, key);
    if (!optionKeys.includes(key) || !property || !('value' in property)) {
      throw appError('ConfigurationError', 'Unknown or non-data connection option');
    }
    return [key, property.value as unknown];
  });
  return Object.fromEntries(properties) as ConnectionOptions;
}

interface Records {
  info: Implementation;
  capabilities: AnyCapabilities;
  hostContext: HostContext;
}

/** The records are valid if the message that will carry them is. */
function checkHost({ info, capabilities, hostContext }: Records): Records {
  const result = checkRequestResult('ui/initialize', {
    protocolVersion: LATEST_PROTOCOL_VERSION,
    hostInfo: info,
    hostCapabilities: toWireCapabilities(capabilities),
    hostContext,
  });
  if (!result.valid) throw invalidRecords();
  const { hostInfo, hostCapabilities } = result.value as {
    hostInfo: Implementation;
    hostCapabilities: HostCapabilities;
  };
  return {
    info: copyJson(hostInfo),
    capabilities: fromWireCapabilities(copyJson(hostCapabilities)),
    hostContext,
  };
}

function checkApp({ info, capabilities }: Records): Records {
  const params = checkRequestParams('ui/initialize', {
    protocolVersion: LATEST_PROTOCOL_VERSION,
    appInfo: info,
    appCapabilities: withAgentEventSelection(capabilities),
  });
  if (!params.valid) throw invalidRecords();
  const { appInfo, appCapabilities } = params.value as {
    appInfo: Implementation;
    appCapabilities: AppCapabilities;
  };
  return { info: copyJson(appInfo), capabilities: copyJson(appCapabilities), hostContext: {} };
}

const invalidRecords = (): Error =>
  appError('ConfigurationError', 'Invalid connection information or capabilities');
