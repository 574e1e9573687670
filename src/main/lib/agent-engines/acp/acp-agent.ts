import {
  type ChildRunCapabilities,
  resolveNamespacedChildRunCapabilities,
} from '../events/child-runs.ts';
import { ENGINE_CAPABILITY_IDS, type EngineCapability } from '../events/engine-session.ts';
import { fieldsOf, hostMetadataOf, metadataOf, textOf } from '../events/wire-values.ts';
import { type ParentContextCapability, readParentContextCapability } from './parent-context.ts';

export interface AcpCapabilities {
  closeSession: boolean;
  deleteSession: boolean;
  forkSession: boolean;
  setTitle: boolean;
  additionalDirectories: boolean;
  /** The request that reopens a stored session. */
  restoreMethod: 'session/resume' | 'session/load' | undefined;
  childRuns: ChildRunCapabilities;
  parentContext: ParentContextCapability | undefined;
  effective: EngineCapability[];
}

/** Holds what an engine said about itself when it was initialised. */
export interface AcpAgent {
  negotiatedProtocolVersion: unknown;
  agentName: string | undefined;
  agentVersion: string | undefined;
  capabilities: AcpCapabilities;
}

export function readAgent(answer: unknown): AcpAgent {
  const { protocolVersion, agentInfo, agentCapabilities } = fieldsOf(answer);
  const { loadSession, sessionCapabilities } = fieldsOf(agentCapabilities);
  const session = fieldsOf(sessionCapabilities);
  const metadata = metadataOf(agentCapabilities);
  const directories = fieldsOf(fieldsOf(hostMetadataOf(metadata).capabilities).directories);
  return {
    negotiatedProtocolVersion: protocolVersion,
    agentName: textOf(fieldsOf(agentInfo).name),
    agentVersion: textOf(fieldsOf(agentInfo).version),
    capabilities: {
      closeSession: Boolean(session.close),
      deleteSession: Boolean(session.delete),
      forkSession: Boolean(session.fork),
      setTitle: Boolean(session.title),
      additionalDirectories: Boolean(session.additionalDirectories),
      restoreMethod: session.resume ? 'session/resume' : loadSession ? 'session/load' : undefined,
      childRuns: resolveNamespacedChildRunCapabilities(metadata, {
        lifecycle: 'host-derived',
        activity: 'unsupported',
        nesting: 'unsupported',
      }),
      parentContext: readParentContextCapability(metadata),
      effective: [
        negotiated(ENGINE_CAPABILITY_IDS.addDirectories, directories.version === 1),
        {
          id: ENGINE_CAPABILITY_IDS.manualCompaction,
          support: 'unsupported',
          source: 'adapter-static',
        },
      ],
    },
  };
}

/** Returns the capabilities with those added that the response which opened a session shows. */
export function updateSessionControlCapabilities(
  capabilities: AcpCapabilities,
  sessionAnswer: unknown,
): AcpCapabilities {
  const { modes = null, configOptions = null } = fieldsOf(sessionAnswer);
  const records = [
    ...capabilities.effective,
    negotiated(ENGINE_CAPABILITY_IDS.sessionModes, modes !== null),
    negotiated(ENGINE_CAPABILITY_IDS.sessionConfiguration, configOptions !== null),
  ];
  // A map keeps the place of a key's first record and the value of its last.
  const effective = [...new Map(records.map((record) => [record.id, record])).values()];
  return { ...capabilities, effective };
}

function negotiated(id: EngineCapability['id'], isSupported: boolean): EngineCapability {
  return { id, support: isSupported ? 'native' : 'unsupported', source: 'protocol-negotiated' };
}
