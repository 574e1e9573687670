import { isDeepStrictEqual } from 'node:util';
import {
  assertLocalIdentityScope,
  captureLocalIdentityScope,
  getChatIdentityScope,
  runWithChatIdentityScope,
} from '#main/auth/identity/scope.ts';
import type { DeliveryGuard, TrackingEvent } from '#main/lib/observability/tracking-transport.ts';
import { categoryOfExtension, extensionOf } from '#shared/artifact-space/categories.ts';
import { isFileArtifact } from '#shared/artifact-space/records.ts';
import {
  resolveExplicitArtifactPath,
  toComparableArtifactPath,
} from '#shared/artifacts/artifact-paths.ts';
import type { Dispose } from '#shared/async/disposable.ts';
import type { LocalIdentityScope } from '#shared/identity.ts';
import type { TurnInputSource } from '#shared/turn-inputs.ts';
import { isCurrent } from '../local/contexts.ts';
import type { ArtifactMetricsGate } from './metrics-gate.ts';

const ARTIFACT_METRICS_MODULE = 'artifact';
const createdEvent = 'artifact_created';
const maxOpenTurns = 256;
const factTransports = new Set(['tallyo', 'standardComposite']);
const typesByResource: Partial<Record<string, string>> = {
  tamblo_doc: 'document',
  tamblo_table: 'spreadsheet',
  felto_app: 'application',
  page_app: 'web',
};

interface MetricsTurn {
  chatId: string;
  subChatId: string;
  /** Holds the facts that were already reported. */
  receipts: Set<string>;
  canDeliver: () => boolean;
  run: <Result>(callback: () => Result) => Result;
}

interface Deps {
  getGate: () => ArtifactMetricsGate;
  getAccount: () => { identityVersion: number; authContextGeneration: number } | null;
  getTransport: () => { id: string };
  send: (event: TrackingEvent, deliveryGuard: DeliveryGuard) => Promise<unknown>;
}

export function artifactMetricType(resourceType: string, path = '') {
  const extension = extensionOf(path);
  return {
    resource_type: resourceType,
    resource_location: resourceType === 'local_file' ? 'local' : 'online',
    artifact_type: typesByResource[resourceType] ?? categoryOfExtension(extension),
    ...(extension && isFileArtifact({ resourceType }) && { file_ext: extension }),
  };
}

/** Counts the artifacts of turns that were started in the window. No method throws. */
export class ArtifactMetrics {
  readonly #deps: Deps;
  readonly #turns = new Map<string, MetricsTurn>();

  constructor(deps: Deps) {
    this.#deps = deps;
  }

  beginLocalArtifactMetricsTurn(
    chatId: string,
    subChatId: string,
    source: TurnInputSource,
  ): Dispose {
    this.#turns.delete(subChatId);
    try {
      if (source !== 'desktop' || this.#turns.size >= maxOpenTurns) return () => {};
      const scope = captureLocalIdentityScope(getChatIdentityScope());
      const sourceAudience = this.#captureSourceAudience(scope);
      if (!sourceAudience) return () => {};
      let isClosed = false;
      const turn: MetricsTurn = {
        chatId,
        subChatId,
        receipts: new Set(),
        // A turn that ended normally still delivers what it has reported; one that was replaced does not.
        canDeliver: () =>
          (isClosed || this.#turns.get(subChatId) === turn) && sourceAudience.isCurrent(),
        run: (callback) => runWithChatIdentityScope(scope, callback),
      };
      this.#turns.set(subChatId, turn);
      return () => {
        if (this.#turns.get(subChatId) === turn) isClosed = this.#turns.delete(subChatId);
      };
    } catch {
      return () => {};
    }
  }

  findLocalArtifactMetricsTurn(subChatId: string): MetricsTurn | undefined {
    return this.#turns.get(subChatId);
  }

  observeCommittedLocalArtifact(
    turn: MetricsTurn | undefined,
    file: { path?: string },
    messageId: string,
  ): void {
    const path = resolveExplicitArtifactPath(file.path) ?? file.path;
    if (!turn || !path) return;
    this.#reportOnce(
      turn,
      [messageId, 'local_file', toComparableArtifactPath(path)],
      artifactMetricType('local_file', path),
    );
  }

  observeOnlineArtifactCard(
    turn: MetricsTurn | undefined,
    resourceType: string,
    targetUrl: string,
    ids: { messageId: string; resourceId?: string; artifactId?: string },
  ): void {
    const identity =
      (resourceType === 'tamblo_table' && ids.resourceId) || ids.artifactId || targetUrl;
    if (turn)
      this.#reportOnce(
        turn,
        [ids.messageId, resourceType, identity],
        artifactMetricType(resourceType),
      );
  }

  async reportConfirmedArtifactFact(
    turn: MetricsTurn,
    eventType: string,
    properties: object,
  ): Promise<void> {
    const { getTransport, send } = this.#deps;
    try {
      const transport = getTransport();
      if (!turn.canDeliver() || !factTransports.has(transport.id)) return;
      const event = {
        ...properties,
        session_kind: 'local',
        module: ARTIFACT_METRICS_MODULE,
        event_type: eventType,
      };
      await turn.run(() => send(event, () => turn.canDeliver() && getTransport() === transport));
    } catch {
      // Metrics must never fail a turn.
    }
  }

  #reportOnce(turn: MetricsTurn, fact: string[], properties: object): void {
    const receipt = JSON.stringify(fact);
    if (turn.receipts.has(receipt)) return;
    turn.receipts.add(receipt);
    void this.reportConfirmedArtifactFact(turn, createdEvent, properties);
  }

  #captureSourceAudience(scope: LocalIdentityScope) {
    const read = () => {
      const { identityVersion, authContextGeneration } = this.#deps.getAccount() ?? {};
      return { ...this.#deps.getGate(), identityVersion, authContextGeneration };
    };
    const captured = read();
    if (!captured.enabled || captured.identityVersion === undefined) return undefined;
    const assertCurrent = (): void => assertLocalIdentityScope(scope);
    return Object.freeze({
      ...captured,
      isCurrent: () => isCurrent({ assertCurrent }) && isDeepStrictEqual(read(), captured),
    });
  }
}
