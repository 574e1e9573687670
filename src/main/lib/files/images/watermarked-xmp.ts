import { provenance } from '#shared/files/image-provenance.ts';

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&apos;',
};

/** Returns the XMP packet that marks an image as made by AI and visibly watermarked. */
export function createWatermarkedXmp(input: {
  visibleWatermarkNamespace?: string;
  aigc?: string;
}): string {
  const { visibleWatermarkNamespace: namespace, aigc } = input;
  const attributes = Object.entries({
    'rdf:about': '',
    'xmlns:iptc': provenance.iptcNamespace,
    'iptc:DigitalSourceType': provenance.aiSourceType,
    ...(namespace
      ? { 'xmlns:wm': namespace, 'wm:HasVisibleWatermark': 'True' }
      : { HasVisibleWatermark: 'True' }),
    ...(aigc && { 'xmlns:tc260': provenance.aigcNamespace, 'tc260:AIGC': aigc }),
  }).map(([name, value]) => `${name}="${value.replaceAll(/[&<>"']/g, (sign) => entities[sign]!)}"`);
  const description = `<rdf:Description ${attributes.join(' ')}/>`;
  return `<x:xmpmeta xmlns:x="adobe:ns:meta/"><rdf:RDF xmlns:rdf="${provenance.rdfNamespace}">${description}</rdf:RDF></x:xmpmeta>`;
}
