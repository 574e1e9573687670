/**
 * The websites of the local services. The guests' browser opens them by these names over https, and they answer on no
 * other host.
 */
export const siteHosts = [
  'docs.tamblo.test',
  'www.felto.test',
  'skills.nuvikwork.test',
  'sign-on.nuvikwork.test',
  'activities.nuvikwork.test',
] as const;
