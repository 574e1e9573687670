import { CodedError } from '#shared/errors.ts';

export type MerchantErrorCode =
  | 'busy'
  | 'limit'
  | 'invalid'
  | 'unavailable'
  | 'read_failed'
  | 'upload_failed'
  | 'evidence_file_size'
  | 'evidence_file_type';

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    merchantShops: MerchantErrorCode | 'MERCHANT_ENVIRONMENT_CHANGED';
  }
}

export class MerchantError extends CodedError {
  declare readonly code: MerchantErrorCode;

  constructor(code: MerchantErrorCode, options?: { cause?: unknown }) {
    super(code, options);
  }
}
