import { App } from '@modelcontextprotocol/ext-apps';
import { AppBridge } from '@modelcontextprotocol/ext-apps/app-bridge';
import * as z from 'zod';
import type { JsonObject } from '#shared/embedded-apps/json-rpc.ts';
import {
  AGENT_EVENT_DEMAND_METHOD,
  AGENT_EVENT_METHODS,
  type AgentEventProtocol,
} from '#shared/embedded-apps/protocol.ts';
import { AgentEventObservation } from '../agent-events/agent-event-observation.ts';
import type { AppJsonRpcConnection } from '../connection/app-json-rpc-connection.ts';
import { HOST_CONTEXT_CHANGED } from '../host-context/host-context.ts';
import { HostContextEvents } from '../host-context/host-context-events.ts';
import { HostContextStore } from '../host-context/host-context-store.ts';
import { toWireCapabilities } from './capabilities.ts';
import type { ConnectionState } from './connection-state.ts';
import type { ErrorObservers } from './error-observers.ts';
import type { LocalDefinition } from './local-definition.ts';

const anyParams = z.looseObject({});
export const agentVersions = Object.keys(AGENT_EVENT_METHODS) as AgentEventProtocol[];

/** The MCP library's object for a role, with what this side adds to it. */
export type OfficialEnd =
  | { official: App; environment: HostContextEvents; agentEvents: AgentEventObservation }
  | { official: AppBridge; environment: HostContextStore; agentEvents?: undefined };

interface Owner {
  readonly errors: ErrorObservers;
  readonly state: ConnectionState;
  readonly mutable: boolean;
  /** Throws while there is no open connection. */
  readonly connection: AppJsonRpcConnection;
  fail(error: Error): void;
}

function contextHooks(owner: Owner, { limits }: LocalDefinition) {
  return {
    maxMessageBytes: limits.maxMessageBytes,
    reserve: <Value>(value: Value) => owner.connection.reserveMessage(value, true),
  };
}

/** `onConfirmed` is called when the application has confirmed its initialisation. */
export function createHostEnd(
  owner: Owner,
  definition: LocalDefinition,
  onConfirmed: () => void,
): OfficialEnd {
  const { info, capabilities, hostContext } = definition;
  const official = new AppBridge(null, info, toWireCapabilities(capabilities), { hostContext });
  official.addEventListener('initialized', onConfirmed);
  const environment = new HostContextStore(hostContext, {
    ...contextHooks(owner, definition),
    state: () => owner.state,
    prepareNotification: (context) =>
      owner.connection.prepareNotification(official, HOST_CONTEXT_CHANGED, context as JsonObject, {
        closeOnTimeout: false,
      }),
    report: (error) => owner.errors.report(error),
  });
  return { official, environment };
}

/** `hasConfirmed` returns whether the application has confirmed its initialisation. */
export function createAppEnd(
  owner: Owner,
  definition: LocalDefinition,
  hasConfirmed: () => boolean,
): OfficialEnd {
  const { info, capabilities, initialHostContext } = definition;
  const official = new App(info, capabilities, { autoResize: false, strict: true });
  const shared = {
    ...contextHooks(owner, definition),
    mutable: () => owner.mutable,
    captureReporter: () => owner.errors.capture(),
    fatal: (error: Error) => owner.fail(error),
  };
  const agentEvents = new AgentEventObservation(capabilities, {
    ...shared,
    report: (error) => owner.errors.report(error),
    canReceive: () => owner.state === 'ready' || hasConfirmed(),
    demand: (demand) =>
      owner.connection.request(official, AGENT_EVENT_DEMAND_METHOD, demand, undefined, {
        control: !demand.active,
      }),
    stopFailed: (error) => owner.fail(error),
  });
  for (const version of agentVersions) {
    const { events, error } = AGENT_EVENT_METHODS[version];
    for (const method of [events, error]) {
      official.setNotificationHandler(method, { params: anyParams }, (params) =>
        agentEvents.receive(params, method === error, version),
      );
    }
  }
  return { official, environment: new HostContextEvents(shared, initialHostContext), agentEvents };
}
