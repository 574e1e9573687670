import { provenance } from '#shared/files/image-provenance.ts';

const maxPacketLength = 256 * 1024;
const [packetStart, packetEnd] = ['<x:xmpmeta', '</x:xmpmeta>'];

/** Returns whether the image declares itself made by AI and not yet visibly marked. Never throws. */
export function checkImageProvenance(bytes: Uint8Array): boolean {
  try {
    const elements = extractXmpPackets(bytes).flatMap(parsePacket);
    const sourceTypes = collect(elements, provenance.iptcNamespace, 'DigitalSourceType');
    const watermarks = collect(elements, provenance.watermarkNamespace, 'HasVisibleWatermark');
    return (
      sourceTypes.length > 0 &&
      sourceTypes.every((value) => value.replace(/^https:/, 'http:') === provenance.aiSourceType) &&
      watermarks.length > 0 &&
      watermarks.every((value) => value.toLowerCase() === 'false')
    );
  } catch {
    return false;
  }
}

/** All three formats store XMP as plain text, so that it can be found without knowing the container. */
function extractXmpPackets(bytes: Uint8Array): string[] {
  const text = new TextDecoder().decode(bytes);
  // A declaration would stand before the root element, outside the packets that are cut out here.
  if (/<!(?:DOCTYPE|ENTITY)/i.test(text)) throw new Error('The metadata declares entities');
  return text
    .split(packetStart)
    .slice(1)
    .map((rest) => packetStart + rest.slice(0, rest.indexOf(packetEnd) + packetEnd.length));
}

function parsePacket(packet: string): Element[] {
  if (packet.length > maxPacketLength) throw new Error('The metadata is too long');
  const parsed = new DOMParser().parseFromString(packet, 'application/xml');
  if (parsed.getElementsByTagName('parsererror').length > 0)
    throw new Error('The metadata is malformed');
  return Array.from(parsed.getElementsByTagName('*'));
}

/** Returns a property's values, which XMP may write as attributes or as elements. */
function collect(elements: Element[], namespace: string, name: string): string[] {
  return elements.flatMap((element) => {
    const values = element.hasAttributeNS(namespace, name)
      ? [element.getAttributeNS(namespace, name)]
      : [];
    if (element.namespaceURI === namespace && element.localName === name) {
      values.push(
        element.getAttributeNS(provenance.rdfNamespace, 'resource') || element.textContent,
      );
    }
    return values.map((value) => value?.trim() ?? '');
  });
}
