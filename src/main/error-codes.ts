export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    main:
      | 'INSTANCE_SILENT'
      | 'NATIVE_MODULES_MISSING'
      | 'DATABASE_DAMAGED'
      | 'DISK_FULL'
      | 'MODEL_GATEWAY_ADDRESS_INVALID';
  }
}
