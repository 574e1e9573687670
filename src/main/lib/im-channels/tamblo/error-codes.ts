export {};

declare module '#shared/errors.ts' {
  interface ErrorCodesByArea {
    tambloChannels:
      | 'CORP_TAMBLO_BRAND_NOT_RESOLVED'
      /** None of the brand's companies has this robot. */
      | 'CORP_TAMBLO_ROBOT_NOT_IN_BRAND'
      | 'CORP_TAMBLO_VALIDATION_FAILED'
      /** The application's list of addresses leaves this computer out. */
      | 'TAMBLO_ADDRESS_REFUSED'
      | 'TAMBLO_CREDENTIALS_REFUSED'
      /** The product's profile names no addresses of the international edition. */
      | 'TAMBLO_ENDPOINTS_INCOMPLETE'
      | 'TAMBLO_PRE_ENDPOINTS_INCOMPLETE'
      /** The page sent back a masked secret, but the secret itself is not known (any more). */
      | 'TAMBLO_SECRET_MISSING'
      /** The product has only placeholders for the platform's addresses. */
      | 'TAMBLO_SERVERS_UNKNOWN';
  }
}
