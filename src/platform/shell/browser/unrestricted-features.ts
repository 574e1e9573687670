/**
 * Removes from a page what no content policy forbids: WebRTC connects to any server, and for a passkey the browser itself asks
 * whatever server the page names.
 */
export const removeUnrestrictedFeatures = `
  delete globalThis.RTCPeerConnection;
  delete globalThis.webkitRTCPeerConnection;
  delete globalThis.PublicKeyCredential;
  delete Navigator.prototype.credentials;
`;
