/**
 * Short fingerprints of texts and values, for telling contents apart. Stored files depend on their exact results.
 */

/** FNV-1a over UTF-16 code units, 32 bits, as 8 hexadecimal digits. */
export function fnv1a(text: string): string {
  let hash = 0x811c9dc5;
  for (let i = 0; i < text.length; i++) hash = Math.imul(hash ^ text.charCodeAt(i), 16777619);
  return (hash >>> 0).toString(16).padStart(8, '0');
}

/** Equal for equal JSON values, whatever the order of their members; "0" for a value that has no JSON text. */
export function payloadDigest(value: unknown): string {
  try {
    const text = JSON.stringify(canonical(value));
    let hash = 0;
    for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 31) + text.charCodeAt(i)) | 0;
    return (hash >>> 0).toString(16);
  } catch {
    return '0';
  }
}

function canonical(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(canonical);
  if (typeof value !== 'object' || value === null) return value;
  const members = value as Record<string, unknown>;
  const sorted: Record<string, unknown> = Object.create(null);
  for (const key of Object.keys(members).sort()) sorted[key] = canonical(members[key]);
  return sorted;
}
