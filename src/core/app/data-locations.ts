/** The folders in which the application keeps data: what each holds, and what deleting it means. */

export interface DataFolders {
  readonly userDataDir: string;
  /** Only an installed application has one. */
  readonly installDir?: string | null;
  /** The workspace folder of the window that asks. */
  readonly workspaceRoot?: string | null;
  /** The folder of the browser, where it can't write into the user-data folder. */
  readonly profileDir?: string | null;
  readonly exists: (path: string) => boolean;
}

export interface DescribedPath {
  readonly id: string;
  readonly label: string;
  readonly note: string;
  readonly deletable: string;
  /** Null: there is no such folder here, and `reason` says why. */
  readonly path: string | null;
  readonly exists: boolean;
  readonly openable: boolean;
  readonly reason?: string;
}

interface RowSpec extends Pick<DescribedPath, 'id' | 'label' | 'note' | 'deletable'> {
  readonly path: (folders: DataFolders) => string | null;
  /** Why there is no path. */
  readonly reason?: string;
  /** Most machines have no such folder, and nobody misses it. */
  readonly isRare?: true;
}

const NO_REASON = '不适用';

const ROW_SPECS: readonly RowSpec[] = [
  {
    id: 'user-data',
    label: '本应用数据',
    path: ({ userDataDir }) => userDataDir,
    note: '偏好、会话、离线语音包、阅读状态都在这里。整体备份或整体清空都从这一层开始；清空等于把应用恢复成刚装好的样子。',
    deletable: '可整体备份；清空会重置应用（你的文件不受影响）',
  },
  {
    id: 'state',
    label: '阅读状态',
    path: ({ userDataDir }) => join(userDataDir, 'state'),
    note: '每个工作区一份：续读位置、迷雾解锁进度、听书锚点。跟着你读过的文件夹走，不随项目共享。',
    deletable: '可删，只影响续读与迷雾进度，下次从头开始',
  },
  {
    id: 'voices',
    label: '离线语音包',
    path: ({ userDataDir }) => join(userDataDir, 'voices'),
    note: '朗读用的神经语音模型（ONNX）。没装过语音包时这个目录还不存在。',
    deletable: '可删，但要重新下载才能继续离线朗读',
  },
  {
    id: 'browser',
    label: '浏览器数据',
    path: ({ profileDir }) => profileDir ?? null,
    note: '显示窗口的浏览器进不了本应用的数据目录，它的数据单独放在这里：窗口布局、常用关键词、默认的显示选项、没有保存位置的文件的批注。',
    deletable: '关闭应用后可删，代价是丢掉上面这些',
    isRare: true,
  },
  {
    id: 'workspace-config',
    label: '当前工作区配置',
    path: ({ workspaceRoot }) => join(workspaceRoot, '.kovi-reader'),
    note: '批注、每文件显示选项、CSV 方言。这部分属于**那个项目**，会跟着项目目录一起走，不是本机的全局数据。',
    deletable: '可删，代价是丢掉该项目的批注与显示设置',
    reason: '还没有打开工作区（打开任意文件或文件夹后才会出现）',
  },
  {
    id: 'program',
    label: '程序目录',
    path: ({ installDir }) => installDir ?? null,
    note: '应用本体的安装位置（只读；卸载时删除）。你的数据不在里面。',
    deletable: '不要手动改动',
    reason: '开发运行，没有安装目录',
  },
];

const TRUST_NOTES = [
  '不在系统目录（Program Files / Windows）里写任何东西。',
  '不修改你打开的文件内容 —— 只有你在编辑模式里显式保存时才会写回。',
  '注册表只用于「可选打开方式」的文件关联，卸载时逐键撤销。',
];

export function describeAppPaths(folders: DataFolders): { rows: DescribedPath[]; notes: string[] } {
  const rows = ROW_SPECS.flatMap(({ path: find, reason = NO_REASON, isRare, ...spec }): DescribedPath[] => {
    const path = find(folders);
    if (!path) return isRare ? [] : [{ ...spec, path: null, exists: false, openable: false, reason }];
    const exists = folders.exists(path);
    return [{ ...spec, path, exists, openable: exists }];
  });
  return { rows, notes: [...TRUST_NOTES] };
}

/** In the parent's own way of writing paths. */
function join(parent: string | null | undefined, name: string): string | null {
  if (!parent) return null;
  return parent.replace(/[\\/]+$/, '') + (parent.includes('\\') ? '\\' : '/') + name;
}
