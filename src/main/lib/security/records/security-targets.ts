const systemLocation =
  /^(?:\/(?:private\/)?(?:bin|boot|dev|etc|lib|lib64|library|proc|sbin|sys|system|usr)|[a-z]:\/(?:windows|program files(?: \(x86\))?|programdata))(?:\/|$)/i;
const credentialLocation =
  /(?:^|[\s/])(?:\.(?:ssh|gnupg|aws|azure|kube|docker|netrc|npmrc|pypirc|git-credentials|env(?:\.\w+)?)|keychains|id_(?:rsa|ecdsa|ed25519))(?:[\s/]|$)|\.(?:pem|p12|pfx|kdbx)$|^\/etc\/shadow$/i;

export function isSystemSecurityTarget(path: string): boolean {
  return systemLocation.test(path.replaceAll('\\', '/'));
}

export function isSensitiveSecurityTarget(path: string): boolean {
  return credentialLocation.test(path.replaceAll('\\', '/'));
}
