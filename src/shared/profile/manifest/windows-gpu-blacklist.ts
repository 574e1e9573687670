/** Graphics adapters whose Windows driver fails to render the application. */
export const windowsGpuBlacklist = {
  schemaVersion: 1,
  revision: '2026-06-01-ice-lake',
  /** Intel Iris Plus Graphics of the tenth generation. */
  rules: [{ vendorId: '0x8086', deviceId: '0x8a53' }],
};
