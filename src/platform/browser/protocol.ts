/** The calls and events of the browser's control protocol that the desktop shell uses, with the fields it reads. */

export type SessionId = string;
export type TargetId = string;

export interface WindowBounds {
  readonly left?: number;
  readonly top?: number;
  readonly width?: number;
  readonly height?: number;
  readonly windowState?: 'normal' | 'minimized' | 'maximized' | 'fullscreen';
}

interface RemoteObject {
  readonly objectId?: string;
  /** Where it was asked for by its value. */
  readonly value?: unknown;
}

interface Nothing {
  readonly [key: string]: never;
}

/** Per method: what is sent, and the reply. */
export interface Calls {
  'Browser.getWindowBounds': [{ windowId: number }, { bounds: WindowBounds }];
  'Browser.getWindowForTarget': [{ targetId: TargetId }, { windowId: number; bounds: WindowBounds }];
  'Browser.getVersion': [undefined, { product: string }];
  'Browser.grantPermissions': [{ origin: string; permissions: readonly string[] }, Nothing];
  'Browser.setDownloadBehavior': [{ behavior: 'deny' }, Nothing];
  'Browser.setWindowBounds': [{ windowId: number; bounds: WindowBounds }, Nothing];
  'DOM.getFileInfo': [{ objectId: string }, { path: string }];
  'DOM.setFileInputFiles': [{ files: readonly string[]; objectId: string }, Nothing];
  'Emulation.getScreenInfos': [
    undefined,
    {
      screenInfos: readonly {
        availLeft: number;
        availTop: number;
        availWidth: number;
        availHeight: number;
      }[];
    },
  ];
  'Fetch.enable': [{ patterns: readonly { urlPattern: string; resourceType?: string }[] }, Nothing];
  'Fetch.failRequest': [{ requestId: string; errorReason: 'Aborted' }, Nothing];
  'Fetch.fulfillRequest': [
    {
      requestId: string;
      responseCode: number;
      responseHeaders: readonly { name: string; value: string }[];
      /** Base64. */
      body: string;
    },
    Nothing,
  ];
  'HeapProfiler.collectGarbage': [undefined, Nothing];
  'Page.close': [undefined, Nothing];
  'Page.enable': [undefined, Nothing];
  'Page.getLayoutMetrics': [undefined, { cssVisualViewport: { zoom?: number } }];
  'Page.handleJavaScriptDialog': [{ accept: boolean }, Nothing];
  'Page.navigate': [{ url: string }, Nothing];
  'Page.reload': [undefined, Nothing];
  'Runtime.addBinding': [{ name: string }, Nothing];
  'Runtime.enable': [undefined, Nothing];
  'Runtime.evaluate': [
    {
      expression: string;
      contextId?: number;
      userGesture?: boolean;
      awaitPromise?: boolean;
      returnByValue?: boolean;
    },
    { result: RemoteObject; exceptionDetails?: Events['Runtime.exceptionThrown']['exceptionDetails'] },
  ];
  'Runtime.getHeapUsage': [
    undefined,
    { usedSize: number; totalSize: number; embedderHeapUsedSize?: number; backingStorageSize?: number },
  ];
  'Runtime.getProperties': [
    { objectId: string; ownProperties: true },
    { result: readonly { name: string; value?: RemoteObject }[] },
  ];
  'Runtime.releaseObject': [{ objectId: string }, Nothing];
  'Runtime.runIfWaitingForDebugger': [undefined, Nothing];
  'SystemInfo.getProcessInfo': [
    undefined,
    /** `cpuTime`: in seconds, since the process began. */
    { processInfo: readonly { type: string; id: number; cpuTime: number }[] },
  ];
  'Target.activateTarget': [{ targetId: TargetId }, Nothing];
  'Target.attachToTarget': [{ targetId: TargetId; flatten: true }, { sessionId: SessionId }];
  'Target.closeTarget': [{ targetId: TargetId }, Nothing];
  'Target.createBrowserContext': [{ disposeOnDetach: true }, { browserContextId: string }];
  'Target.createTarget': [
    { url: string } & ({ newWindow: true } | { hidden: true; background: true; browserContextId: string }),
    { targetId: TargetId },
  ];
  'Target.disposeBrowserContext': [{ browserContextId: string }, Nothing];
  'Target.setAutoAttach': [
    {
      autoAttach: true;
      waitForDebuggerOnStart: true;
      flatten: true;
      filter: readonly { type?: string; exclude: boolean }[];
    },
    Nothing,
  ];
}

export interface Events {
  'Fetch.requestPaused': {
    readonly requestId: string;
    readonly request: { readonly url: string };
    readonly resourceType: string;
    /** The target's id, for a request of a page's main frame. */
    readonly frameId: string;
  };
  'Inspector.targetCrashed': Nothing;
  'Page.javascriptDialogOpening': { readonly type: 'alert' | 'confirm' | 'prompt' | 'beforeunload' };
  'Runtime.bindingCalled': {
    readonly name: string;
    readonly payload: string;
    readonly executionContextId: number;
  };
  'Runtime.exceptionThrown': {
    readonly exceptionDetails: {
      readonly text: string;
      readonly exception?: { readonly description?: string };
    };
  };
  'Runtime.executionContextCreated': {
    readonly context: { readonly id: number; readonly origin: string };
  };
  'Runtime.executionContextsCleared': Nothing;
  'Target.attachedToTarget': {
    readonly sessionId: SessionId;
    readonly targetInfo: {
      readonly targetId: TargetId;
      readonly url: string;
      readonly browserContextId?: string;
    };
    readonly waitingForDebugger: boolean;
  };
  'Target.detachedFromTarget': { readonly sessionId: SessionId };
}
