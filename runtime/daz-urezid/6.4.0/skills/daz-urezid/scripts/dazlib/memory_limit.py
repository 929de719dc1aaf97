"""Keeps a script from taking the memory that others need, where the system can do that."""


def limit_memory(mebibytes: int) -> None:
    """More than this raises a `MemoryError`."""
    try:
        import resource
    except ImportError:  # on Windows
        return
    _, hard = resource.getrlimit(resource.RLIMIT_AS)
    most = mebibytes << 20
    try:
        resource.setrlimit(resource.RLIMIT_AS, (most if hard == resource.RLIM_INFINITY else min(most, hard), hard))
    except (OSError, ValueError):  # macOS refuses limits below what is mapped already
        return
