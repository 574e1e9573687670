/** The versions of the contract that the shared channel (`lib/device-sync/gateway/shared-channel.ts`) fulfils. */
export const syncPackage = {
  getNodeSyncContractVersion: () => 1,
  getNodeChannelSyncContractVersion: () => 1,
  getNodeReliabilityContractVersion: () => 1,
};
