/** The XMP vocabulary that marks an image as made by AI. The main process writes it, and pages read it. */
export const provenance = {
  rdfNamespace: 'http://www.w3.org/1999/02/22-rdf-syntax-ns#',
  iptcNamespace: 'http://iptc.org/std/Iptc4xmpExt/2008-02-29/',
  aigcNamespace: 'http://www.tc260.org.cn/ns/AIGC/1.0/',
  watermarkNamespace: 'urn:nuvikwork:watermark:1.0',
  aiSourceType: 'http://cv.iptc.org/newscodes/digitalsourcetype/trainedAlgorithmicMedia',
};
