// The public keys that ship with the application. Nobody holds the private halves of these values, so no
// signature verifies against them until a real deployment replaces them with its own.

/** Verifies the answers of the gateway discovery service: 32 bytes in base64. */
export const GATEWAY_DISCOVERY_PUBLIC_KEY = 'mrNjS0FOD59gJvIVn1mrboiDd0+ybg6AdNvKjCPHmzc=';

/** P-256 keys that verify application packages. Staging shares the production key. */
export const nkappPublicKeys = {
  test: {
    kid: 'm862ljjyYibXxgIqI4cb4vWHWVqMp62dcwY9tqAUwys',
    x: 'A72k_Q5ZY3Rg1RFjWcauXbjxtwyar-IY4M_BnJbKTmA',
    y: 'RoXgjPM6ep9IbL14Ne62zE0VxfIsQLRCL20J1K8oFX4',
  },
  production: {
    kid: 'N-Bu9OPTS5qBVOZv5Pez1qq01Fs1_YEj4GhsEdi4bPI',
    x: 'Pu4j1MBG6YTSeqcjFZ1Gc8cNjFtVRDY1CLgijgaB0z8',
    y: 's5Gm4b3dlXMl9hnM8ToJo_6UzKXRPkNnoS3KTsMf3qg',
  },
} as const;
