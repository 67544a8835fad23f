// Each file that hangs keeps one of the threads with which Node.js asks the disks: of the usual four, four such files
// would leave none for a save. It reads their number as it loads the first ES module, so every start begins here. On
// Windows it takes the number only from outside.
if (process.platform !== 'win32') process.env.UV_THREADPOOL_SIZE ||= '64';
