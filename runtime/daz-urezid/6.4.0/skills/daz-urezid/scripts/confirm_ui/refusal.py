class Refusal(Exception):
    """Why a request gets no success: the HTTP status and a text for people."""

    def __init__(self, status: int, message: str) -> None:
        super().__init__(message)
        self.status = status
