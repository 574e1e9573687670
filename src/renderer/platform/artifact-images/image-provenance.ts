import { unzlibSync } from 'fflate';
import { provenance } from '#shared/files/image-provenance.ts';

const pngStart = [0x89, 0x50, 0x4e, 0x47];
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

/** Apart from compressed texts in PNG files, XMP is plain text, which is found without knowing the container. */
function extractXmpPackets(bytes: Uint8Array): string[] {
  const decoder = new TextDecoder();
  const parts = [bytes, ...inflatePngTexts(bytes, maxPacketLength)];
  const text = parts.map((part) => decoder.decode(part)).join('\n');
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

/** Returns the compressed texts of a PNG file, and none for other formats. A longer text is cut at `maxLength` bytes. */
function inflatePngTexts(bytes: Uint8Array, maxLength: number): Uint8Array[] {
  if (!pngStart.every((byte, index) => bytes[index] === byte)) return [];
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  const texts: Uint8Array[] = [];
  for (let at = 8; at + 12 <= bytes.length;) {
    const length = view.getUint32(at);
    const name = String.fromCharCode(...bytes.subarray(at + 4, at + 8));
    const packed = findCompressedText(name, bytes.subarray(at + 8, at + 8 + length));
    if (packed) {
      // A small text can unpack to gigabytes.
      if (packed.length > maxLength) throw new Error('The metadata is too long');
      texts.push(unzlibSync(packed, { out: new Uint8Array(maxLength) }));
    }
    at += 12 + length;
  }
  return texts;
}

function findCompressedText(chunk: string, data: Uint8Array): Uint8Array | undefined {
  const afterKeyword = data.indexOf(0) + 1;
  if (chunk === 'zTXt') return data.subarray(afterKeyword + 1);
  if (chunk !== 'iTXt' || data[afterKeyword] !== 1) return undefined;
  const afterLanguage = data.indexOf(0, afterKeyword + 2) + 1;
  return data.subarray(data.indexOf(0, afterLanguage) + 1);
}
