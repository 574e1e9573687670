import type { PoolClient } from '#main/lib/mcp/servers/pool-client.ts';
import type { WorkbenchOffer } from '#platform/app-runtime/workbench/protocol.ts';
import type { WorkbenchPackage } from '../packages/types.ts';
import type { PackageProcess } from './package-process.ts';

/** A package whose tools are on offer. Its process runs only while somebody uses them. */
export interface ActiveWorkbench {
  readonly workbench: WorkbenchPackage;
  /** Changes with every change of the package's files. */
  readonly revision: string;
  readonly offer: WorkbenchOffer;
  readonly client: PoolClient;
  /** Absent if the package has only a page. */
  readonly process?: PackageProcess;
  /** True if the package can pass on what it learns. */
  readonly reachesServers: boolean;
}
