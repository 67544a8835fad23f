/**
 * Capability domains: what a file fundamentally is, decided by its name alone, and which features exist for it.
 * Menus, panels, suggestions and edit gates read these declarations; nobody keeps a table of their own.
 */

export const DOMAIN = {
  TEXT: 'text',
  TABLE: 'table',
  EPUB: 'epub',
  WORD: 'word',
  PDF: 'pdf',
  IMAGE: 'image',
} as const;

export type Domain = (typeof DOMAIN)[keyof typeof DOMAIN];

/** Which parser opens a file. "doc-legacy" is recognised only to be refused with a reason. */
export type ParserKind = 'epub' | 'docx' | 'doc-legacy' | 'pdf' | 'image' | 'table' | 'text';

export interface DomainSpec {
  readonly id: Domain;
  readonly label: string;
  /** Ids of the display options that exist here, in the order of the style panel. */
  readonly options: readonly string[];
  /** Where the contents come from; null: the domain has none. */
  readonly toc: 'chapters' | 'outline' | null;
  readonly searchable: boolean;
  readonly annotations: boolean;
  readonly editable: boolean;
  /** Why editing in place is unavailable; present when `editable` is false. */
  readonly editReason?: string;
  readonly presets: readonly string[];
  readonly defaultPreset: string;
  /** Whether content suggestions run: only a text file may turn out to be a book or a log. */
  readonly suggests: boolean;
  /** Values that replace the registry's and the preset's, never one the user stored. */
  readonly defaults?: Readonly<Record<string, string>>;
}

export interface EditCapability {
  readonly ok: boolean;
  readonly reason: string;
}

const TEXT_SPEC: DomainSpec = {
  id: DOMAIN.TEXT,
  label: '纯文本',
  options: [
    'gutter',
    'wrap',
    'measure',
    'density',
    'typeface',
    'accent',
    'para',
    'fog',
    'fogGrain',
    'fogRadius',
    'fogDensity',
    'paging',
    'minimap',
    'jsonLint',
  ],
  toc: null,
  searchable: true,
  annotations: false,
  editable: true,
  presets: ['plain', 'read'],
  defaultPreset: 'plain',
  suggests: true,
};

const TABLE_SPEC: DomainSpec = {
  id: DOMAIN.TABLE,
  label: '表格',
  options: [
    'gutter',
    'wrap',
    'density',
    'typeface',
    'accent',
    'paging',
    'minimap',
    'schema',
    'cellStructure',
    'cellLint',
  ],
  toc: null,
  searchable: false,
  annotations: false,
  editable: false,
  editReason: '表格请双击单元格编辑（改值）；原文/结构编辑暂不开放',
  presets: ['plain'],
  defaultPreset: 'plain',
  suggests: false,
  defaults: { schema: 'on' },
};

const EPUB_SPEC: DomainSpec = {
  id: DOMAIN.EPUB,
  label: 'EPUB',
  options: ['paging', 'columns', 'fog', 'fogGrain', 'fogRadius', 'fogDensity'],
  toc: 'chapters',
  searchable: true,
  annotations: true,
  editable: false,
  editReason: 'EPUB 是容器格式，编辑需要重新打包，暂不支持原地编辑',
  presets: ['read'],
  defaultPreset: 'read',
  suggests: false,
  defaults: { paging: 'on', columns: 'auto' },
};

const WORD_SPEC: DomainSpec = {
  ...EPUB_SPEC,
  id: DOMAIN.WORD,
  label: 'Word',
  editReason: 'Word 文档是容器格式，编辑需要重新打包，暂不支持原地编辑',
};

const PDF_SPEC: DomainSpec = {
  id: DOMAIN.PDF,
  label: 'PDF',
  options: ['fog', 'fogDensity', 'fogRadius'],
  toc: 'outline',
  searchable: true,
  annotations: false,
  editable: false,
  editReason: 'PDF 是固定版式，暂不支持原地编辑',
  presets: ['plain'],
  defaultPreset: 'plain',
  suggests: false,
};

const IMAGE_SPEC: DomainSpec = {
  ...PDF_SPEC,
  id: DOMAIN.IMAGE,
  label: '图片',
  toc: null,
  searchable: false,
  editReason: '图片是位图，没有可编辑的文本',
};

/** Every level is frozen: whoever receives a declaration can't alter what the next file gets. */
function frozen(spec: DomainSpec): DomainSpec {
  Object.freeze(spec.options);
  Object.freeze(spec.presets);
  Object.freeze(spec.defaults);
  return Object.freeze(spec);
}

const DOMAIN_SPECS: Readonly<Record<Domain, DomainSpec>> = Object.freeze({
  text: frozen(TEXT_SPEC),
  table: frozen(TABLE_SPEC),
  epub: frozen(EPUB_SPEC),
  word: frozen(WORD_SPEC),
  pdf: frozen(PDF_SPEC),
  image: frozen(IMAGE_SPEC),
});

/** The first ending that fits a name decides how the file is parsed; any other name is text, that of an SVG file too. */
const ENDINGS: readonly (readonly [RegExp, ParserKind])[] = [
  [/\.epub$/i, 'epub'],
  [/\.docx$/i, 'docx'],
  [/\.doc$/i, 'doc-legacy'],
  [/\.pdf$/i, 'pdf'],
  [/\.(png|jpe?g|webp|gif|bmp|avif)$/i, 'image'],
  [/\.[ct]sv$/i, 'table'],
];

const DOMAIN_OF_KIND: Readonly<Record<ParserKind, Domain>> = {
  epub: DOMAIN.EPUB,
  docx: DOMAIN.WORD,
  'doc-legacy': DOMAIN.WORD,
  pdf: DOMAIN.PDF,
  image: DOMAIN.IMAGE,
  table: DOMAIN.TABLE,
  text: DOMAIN.TEXT,
};

export function detectKind(name = ''): ParserKind {
  return ENDINGS.find(([ending]) => ending.test(name))?.[1] ?? 'text';
}

/** The domain of a file name or path. The text domain can show any file, so it takes whatever is left. */
export function domainOf(name = ''): Domain {
  return DOMAIN_OF_KIND[detectKind(name)];
}

/** The immutable declaration of a domain; any other value gets that of the text domain. */
export function specOf(domain?: string | null): DomainSpec {
  return isDomain(domain) ? DOMAIN_SPECS[domain] : DOMAIN_SPECS.text;
}

export function editCapabilityOf(domain?: string | null): EditCapability {
  const spec = specOf(domain);
  return spec.editable
    ? { ok: true, reason: '' }
    : { ok: false, reason: spec.editReason ?? '该格式暂不支持原地编辑' };
}

export function allDomains(): Domain[] {
  return Object.values(DOMAIN);
}

function isDomain(value: string | null | undefined): value is Domain {
  return typeof value === 'string' && Object.hasOwn(DOMAIN_SPECS, value);
}
