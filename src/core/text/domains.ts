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
  readonly implemented: boolean;
  readonly unit: 'line' | 'row' | 'paragraph' | 'page' | 'image';
  /** The coordinate system of reading positions, annotations and fog. */
  readonly anchor: 'lineNumber' | 'chapterParagraphOffset' | 'pageAndPoint' | 'imageAndPoint';
  /** Ids of the display options that exist here, in the order of the style panel. */
  readonly options: readonly string[];
  readonly fogUnit?: string;
  /** Where the contents come from; null: the domain has none. */
  readonly toc: 'chapters' | 'outline' | null;
  readonly searchable: boolean;
  readonly annotations: boolean;
  readonly editable: boolean;
  readonly cellEditable: boolean;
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
  implemented: true,
  unit: 'line',
  anchor: 'lineNumber',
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
  fogUnit: 'line:sentence',
  toc: null,
  searchable: true,
  annotations: false,
  editable: true,
  cellEditable: false,
  presets: ['plain', 'read'],
  defaultPreset: 'plain',
  suggests: true,
};

const TABLE_SPEC: DomainSpec = {
  id: DOMAIN.TABLE,
  label: '表格',
  implemented: true,
  unit: 'row',
  anchor: 'lineNumber',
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
  cellEditable: true,
  editReason: '表格请双击单元格编辑（改值）；原文/结构编辑暂不开放',
  presets: ['plain'],
  defaultPreset: 'plain',
  suggests: false,
  defaults: { schema: 'on' },
};

const EPUB_SPEC: DomainSpec = {
  id: DOMAIN.EPUB,
  label: 'EPUB',
  implemented: true,
  unit: 'paragraph',
  anchor: 'chapterParagraphOffset',
  options: ['paging', 'columns', 'fog', 'fogGrain', 'fogRadius', 'fogDensity'],
  fogUnit: 'chapter:paragraph:sentence',
  toc: 'chapters',
  searchable: true,
  annotations: true,
  editable: false,
  cellEditable: false,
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
  implemented: true,
  unit: 'page',
  anchor: 'pageAndPoint',
  options: ['fog', 'fogDensity', 'fogRadius'],
  fogUnit: 'page:region',
  toc: 'outline',
  searchable: true,
  annotations: false,
  editable: false,
  cellEditable: false,
  editReason: 'PDF 是固定版式，暂不支持原地编辑',
  presets: ['plain'],
  defaultPreset: 'plain',
  suggests: false,
};

const IMAGE_SPEC: DomainSpec = {
  ...PDF_SPEC,
  id: DOMAIN.IMAGE,
  label: '图片',
  unit: 'image',
  anchor: 'imageAndPoint',
  fogUnit: 'image:region',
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

export const DOMAIN_SPECS: Readonly<Record<Domain, DomainSpec>> = Object.freeze({
  text: frozen(TEXT_SPEC),
  table: frozen(TABLE_SPEC),
  epub: frozen(EPUB_SPEC),
  word: frozen(WORD_SPEC),
  pdf: frozen(PDF_SPEC),
  image: frozen(IMAGE_SPEC),
});

/** The first rule that fits the end of the name decides. SVG files are text. */
export const EXT_TO_DOMAIN: readonly (readonly [RegExp, Domain])[] = [
  [/\.epub$/i, DOMAIN.EPUB],
  [/\.docx?$/i, DOMAIN.WORD],
  [/\.pdf$/i, DOMAIN.PDF],
  [/\.(png|jpe?g|webp|gif|bmp|avif)$/i, DOMAIN.IMAGE],
  [/\.[ct]sv$/i, DOMAIN.TABLE],
];

/** The domain of a file name or path. The text domain can show any file, so it takes whatever is left. */
export function domainOf(name = ''): Domain {
  return EXT_TO_DOMAIN.find(([ending]) => ending.test(name))?.[1] ?? DOMAIN.TEXT;
}

/** The domain of a parser kind; for every name it agrees with `domainOf`. */
export function domainOfKind(kind: string): Domain {
  switch (kind) {
    case 'epub':
    case 'pdf':
    case 'image':
    case 'table':
      return kind;
    case 'docx':
    case 'doc-legacy':
      return DOMAIN.WORD;
    default:
      return DOMAIN.TEXT;
  }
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

export function supports(domain: string, optionId: string): boolean {
  return specOf(domain).options.includes(optionId);
}

export function isImplemented(domain: string): boolean {
  return specOf(domain).implemented;
}

function isDomain(value: string | null | undefined): value is Domain {
  return typeof value === 'string' && Object.hasOwn(DOMAIN_SPECS, value);
}
