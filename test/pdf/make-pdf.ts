/** Writes small PDF files: lines of text in fonts that are not embedded, an outline, a grey picture a page. */

export interface PdfPage {
  /** In a Chinese font. */
  readonly lines: readonly string[];
  readonly latin?: readonly LatinLine[];
  /** In points. */
  readonly size?: readonly [width: number, height: number];
  readonly rotate?: number;
  /** Fills the page with red, which nothing else on a screen is. */
  readonly red?: boolean;
  /** Its first line leads to another page, counted from 0, and to a height in it. */
  readonly link?: { readonly page: number; readonly y: number };
  /** Bytes of the picture at its foot, which make the file as large as wanted. */
  readonly picture?: number;
  /** Pixels a side that the file says the picture has. */
  readonly claimedSide?: number;
  /** Makes it a JPEG whose own data say that it has so many. */
  readonly jpegSide?: number;
  /** Gives it a colour profile, which is for coloured pictures. */
  readonly profiled?: boolean;
}

/** 60 points high, and as high above the foot of the page as it says. */
export interface LatinLine {
  readonly font: string;
  readonly text: string;
  readonly y: number;
  /** Written as numbers of the font's glyphs, each 600 wide, and not as characters. */
  readonly inGlyphs?: boolean;
}

export interface OutlineRow {
  readonly title: string;
  /** From 0; null leads nowhere. */
  readonly page: number | null;
  readonly rows?: readonly OutlineRow[];
}

const A4 = [595, 842] as const;
const FONT =
  '<</Type/Font/Subtype/Type0/BaseFont/STSong-Light/Encoding/UniGB-UCS2-H/DescendantFonts[<</Type/Font' +
  '/Subtype/CIDFontType0/BaseFont/STSong-Light/CIDSystemInfo<</Registry(Adobe)/Ordering(GB1)/Supplement 4>>' +
  '/DW 1000/W[1 95 500 814 939 500]/FontDescriptor<</Type/FontDescriptor/FontName/STSong-Light/Flags 6' +
  '/FontBBox[-25 -254 1000 880]/ItalicAngle 0/Ascent 880/Descent -120/CapHeight 880/StemV 93>>>>]>>';

const hex = (text: string) => Buffer.from(text, 'utf16le').swap16().toString('hex');

const latinFont = ({ font, inGlyphs }: LatinLine) =>
  inGlyphs
    ? `<</Type/Font/Subtype/Type0/BaseFont/${font}/Encoding/Identity-H/DescendantFonts[<</Type/Font/Subtype` +
      `/CIDFontType2/BaseFont/${font}/CIDSystemInfo<</Registry(Adobe)/Ordering(Identity)/Supplement 0>>/DW 600` +
      `/FontDescriptor<</Type/FontDescriptor/FontName/${font}/Flags 32>>>>]>>`
    : `<</Type/Font/Subtype/TrueType/BaseFont/${font}/Encoding/WinAnsiEncoding>>`;

/** The usual fonts have the glyphs of ASCII in its order, the blank as their third. */
const asGlyphs = (text: string) => text.replace(/./g, (char) => String.fromCharCode(char.charCodeAt(0) - 29));

const latinText = ({ text, y, inGlyphs }: LatinLine, i: number) =>
  `BT /L${i} 60 Tf 60 ${y} Td ${inGlyphs ? `<${hex(asGlyphs(text))}>` : `(${text})`} Tj ET`;

/** Of its dots there are only the first. */
function greyJpeg(side: number): Buffer {
  const part = (marker: number, ...content: readonly number[]) => [
    0xff,
    marker,
    0,
    content.length + 2,
    ...content,
  ];
  const sides = [side >> 8, side & 255, side >> 8, side & 255];
  const oneCode = [1, ...new Array<number>(16).fill(0)];
  return Buffer.from([
    ...[0xff, 0xd8],
    ...part(0xdb, 0, ...new Array<number>(64).fill(1)),
    ...part(0xc0, 8, ...sides, 1, 1, 0x11, 0),
    ...part(0xc4, 0, ...oneCode),
    ...part(0xc4, 0x10, ...oneCode),
    ...part(0xda, 1, 1, 0, 0, 63, 0),
    ...new Array<number>(50).fill(0),
    ...[0xff, 0xd9],
  ]);
}

/** For pictures in red, green and blue. */
function colourProfile(): Buffer {
  const brightness = {
    r: [0.436, 0.222, 0.014],
    g: [0.385, 0.717, 0.097],
    b: [0.143, 0.061, 0.714],
  };
  // A head, the list of the parts, a part for each colour, one curve for all.
  const [list, parts, curve, end] = [128, 204, 264, 276];
  const profile = Buffer.alloc(end);
  const write = (at: number, ...words: readonly (string | number)[]) => {
    for (const [i, word] of words.entries()) {
      if (typeof word === 'string') profile.write(word, at + i * 4);
      else profile.writeInt32BE(word, at + i * 4);
    }
  };
  write(0, end, 0, 0x02100000, 'mntr', 'RGB ', 'XYZ ');
  write(36, 'acsp');
  write(list, 6);
  for (const [i, [name, values]] of Object.entries(brightness).entries()) {
    const at = parts + i * 20;
    write(list + 4 + i * 24, `${name}XYZ`, at, 20, `${name}TRC`, curve, 12);
    write(at, 'XYZ ', 0, ...values.map((value) => Math.round(value * 2 ** 16)));
  }
  write(curve, 'curv');
  return profile;
}

export function makePdf(pages: readonly PdfPage[], outline: readonly OutlineRow[] = []): Buffer {
  const objects: Buffer[] = [];
  const add = (...parts: readonly (string | Buffer)[]) =>
    objects.push(Buffer.concat(parts.map((part) => Buffer.from(part as string))));
  const stream = (dictionary: string, content: Buffer) =>
    add(`<<${dictionary}/Length ${content.length}>>stream\n`, content, '\nendstream');

  // 1 is the catalogue, 2 the page tree, 3 the font; the pages follow, each with its text, its picture and its profile.
  const pageAt = (index: number) => 4 + index * 4;
  const outlineAt = pageAt(pages.length);
  add(`<</Type/Catalog/Pages 2 0 R${outline.length > 0 ? `/Outlines ${outlineAt} 0 R` : ''}>>`);
  add(`<</Type/Pages/Count ${pages.length}/Kids[${pages.map((_, i) => `${pageAt(i)} 0 R`).join(' ')}]>>`);
  add(FONT);
  pages.forEach(
    (
      {
        lines,
        latin = [],
        size: [width, height] = A4,
        rotate = 0,
        red,
        link,
        picture = 0,
        claimedSide,
        jpegSide,
        profiled,
      },
      i,
    ) => {
      const at = pageAt(i);
      const target = link && `/Dest[${pageAt(link.page)} 0 R/XYZ 0 ${link.y} 0]`;
      const links = link
        ? `/Annots[<</Subtype/Link/Rect[60 ${height - 84} 300 ${height - 66}]${target}>>]`
        : '';
      const side = Math.ceil(Math.sqrt(picture));
      add(
        `<</Type/Page/Parent 2 0 R/MediaBox[0 0 ${width} ${height}]/Rotate ${rotate}/Contents ${at + 1} 0 R` +
          `/Resources<</Font<</F 3 0 R${latin.map((line, n) => `/L${n} ${latinFont(line)}`).join('')}>>/XObject<</P ${at + 2} 0 R>>>>${links}>>`,
      );
      const text = lines.map((line) => `<${hex(line)}> Tj T*`).join('\n');
      const foot = side > 0 ? `q ${width - 120} 0 0 200 60 60 cm /P Do Q` : '';
      const ground = red ? `1 0 0 rg 0 0 ${width} ${height} re f 0 g ` : '';
      stream(
        '',
        Buffer.from(
          `${ground}BT /F 14 Tf 24 TL 60 ${height - 80} Td\n${text}\nET\n${latin.map(latinText).join('\n')}\n${foot}`,
        ),
      );
      const grey = Buffer.alloc(side * side);
      for (let n = 0; n < grey.length; n++) grey[n] = (n * 2654435761) >>> 24;
      const colours = profiled ? `[/ICCBased ${at + 3} 0 R]` : '/DeviceGray';
      const kind = `/Type/XObject/Subtype/Image/ColorSpace${colours}/BitsPerComponent 8`;
      const size = `/Width ${claimedSide ?? side}/Height ${claimedSide ?? side}`;
      if (jpegSide) stream(`${kind}${size}/Filter/DCTDecode`, greyJpeg(jpegSide));
      else stream(`${kind}${size}`, grey);
      stream('/N 1', profiled ? colourProfile() : Buffer.alloc(0));
    },
  );
  if (outline.length > 0) addOutline(add, outline, outlineAt, pageAt);

  const head = Buffer.from('%PDF-1.7\n%\xe2\xe3\xcf\xd3\n', 'latin1');
  const whole = [head];
  const offsets: number[] = [];
  let offset = head.length;
  objects.forEach((content, i) => {
    const object = Buffer.concat([Buffer.from(`${i + 1} 0 obj\n`), content, Buffer.from('\nendobj\n')]);
    offsets.push(offset);
    offset += object.length;
    whole.push(object);
  });
  const table = offsets.map((at) => `${String(at).padStart(10, '0')} 00000 n \n`).join('');
  const count = objects.length + 1;
  whole.push(
    Buffer.from(
      `xref\n0 ${count}\n0000000000 65535 f \n${table}trailer<</Size ${count}/Root 1 0 R>>\nstartxref\n${offset}\n%%EOF`,
    ),
  );
  return Buffer.concat(whole);
}

function addOutline(
  add: (object: string) => void,
  outline: readonly OutlineRow[],
  first: number,
  pageAt: (index: number) => number,
): void {
  /** One object a row, its own rows behind it. */
  const sizeOf = (rows: readonly OutlineRow[]): number =>
    rows.reduce((sum, row) => sum + 1 + sizeOf(row.rows ?? []), 0);

  function addRows(rows: readonly OutlineRow[], at: number, parent: number): void {
    const places = rows.map((_, i) => at + sizeOf(rows.slice(0, i)));
    rows.forEach(({ title, page, rows: below = [] }, i) => {
      const here = places[i]!;
      const links = [
        i > 0 && `/Prev ${places[i - 1]} 0 R`,
        i < rows.length - 1 && `/Next ${places[i + 1]} 0 R`,
        page !== null && `/Dest[${pageAt(page)} 0 R/Fit]`,
        below.length > 0 && `/First ${here + 1} 0 R/Last ${lastOf(below, here + 1)} 0 R`,
      ];
      add(`<</Title<feff${hex(title)}>/Parent ${parent} 0 R${links.filter(Boolean).join('')}>>`);
      addRows(below, here + 1, here);
    });
  }

  const lastOf = (rows: readonly OutlineRow[], at: number) => at + sizeOf(rows.slice(0, -1));
  add(`<</Type/Outlines/First ${first + 1} 0 R/Last ${lastOf(outline, first + 1)} 0 R>>`);
  addRows(outline, first + 1, first);
}
